// Reloads the page when the server offers another release than the page's own. It has to be seen twice: right after a
// build the server may be about to restart.

const own = new URL((document.currentScript as HTMLScriptElement).src).searchParams.get('v');
let offered = own;

setInterval(async () => {
  const before = offered;
  offered = await fetch('/dev/release.txt', { cache: 'no-store' })
    .then((answer) => (answer.ok ? answer.text() : own))
    .catch(() => own);
  if (offered !== own && offered === before) location.reload();
}, 250);
