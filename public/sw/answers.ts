/** What the worker answers by itself when it has no file to give. */

/** A page with no release on this device and no server. */
export const unavailableDocument = () =>
  new Response(
    `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>UI unavailable — Zarlen</title>
</head>
<body>
<h1>Reconnect to prepare this app</h1>
<p>A complete, verified UI release is not available. Existing books and pending operations have not been cleared. Reconnect and reload this page.</p>
</body>
</html>
`,
    {
      status: 503,
      headers: {
        'Content-Type': 'text/html; charset=utf-8',
        'Cache-Control': 'no-store',
        'Content-Security-Policy': "default-src 'none'; base-uri 'none'; object-src 'none'",
      },
    },
  );

/** A call that didn't reach the server. The pages know it by its status, its code and `offline`. */
export const serverUnreachable = () =>
  new Response(
    JSON.stringify({
      error: 'Could not reach the server. Reconnect or use the authorized offline book.',
      code: 'SERVER_UNREACHABLE',
      offline: true,
    }),
    { status: 503, headers: { 'Content-Type': 'application/json' } },
  );

export const refusedAsset = (message: string) =>
  new Response(message, {
    status: 409,
    headers: { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' },
  });
