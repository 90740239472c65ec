// `node tools/run.mjs COMMAND [ARGUMENTS]` runs tools/COMMAND.ts on a machine that has nothing but Node.js.
// Plain JavaScript without static imports: a Node.js that is too old still reads this file and gets its sentence.

const oldest = [20, 19];

run(process.argv[2], process.argv.slice(3)).catch(async (error) => {
  if (await startsFinished(error)) return;
  // A message for the person comes alone, what doesn't compile has been shown, and the unforeseen brings its stack.
  if (error.name === 'PlainError') console.error(error.message);
  else if (!error.errors) console.error(error);
  process.exit(1);
});

async function run(command, args) {
  const version = process.versions.node.split('.').map(Number);
  if (version[0] < oldest[0] || (version[0] === oldest[0] && version[1] < oldest[1])) {
    throw plain(`Zarlen needs Node.js ${oldest.join('.')} or newer; this is ${process.versions.node}.`);
  }

  const { fileURLToPath } = await import('node:url');
  const { mkdir, rm, writeFile } = await import('node:fs/promises');
  process.chdir(fileURLToPath(new URL('..', import.meta.url)));
  if (!(await isInstalled())) await install();

  const { build } = await import('esbuild');
  const folder = 'node_modules/.cache/zarlen';
  const outfile = `${folder}/${command.replaceAll('/', '-')}-${process.pid}.mjs`;
  const { outputFiles } = await build({
    entryPoints: [`./tools/${command}.ts`],
    outfile,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    sourcemap: 'inline',
    logLevel: 'warning',
    write: false,
  });
  await mkdir(folder, { recursive: true });
  process.setSourceMapsEnabled(true);
  const loaded = writeFile(outfile, outputFiles[0].contents).then(
    () => import(new URL(`../${outfile}`, import.meta.url).href),
  );
  const { default: main } = await loaded.finally(() => rm(outfile, { force: true }));
  await main(args);
}

/**
 * Starts the server of the last build if the system refuses to write another, as on a full disk: the books can still be read then.
 * Says whether there is one.
 */
async function startsFinished({ syscall, message }) {
  const { existsSync } = await import('node:fs');
  const server = new URL('../dist/server/main.js', import.meta.url);
  if (process.argv[2] !== 'start' || !syscall || !existsSync(server)) return false;
  console.error(`Nothing new can be built (${message}). The last build starts.`);
  const { stop } = await import('esbuild');
  await stop();
  await import(server.href);
  return true;
}

/** Whether every package of the lock file lies in node_modules in its version. */
async function isInstalled() {
  const { readFile } = await import('node:fs/promises');
  const packages = async (file) => JSON.parse(await readFile(file, 'utf8')).packages;
  const wanted = await packages('package-lock.json');
  const present = await packages('node_modules/.package-lock.json').catch(() => ({}));
  return Object.keys(wanted).every((path) => {
    if (path === '' || wanted[path].optional) return true;
    return present[path] !== undefined && present[path].version === wanted[path].version;
  });
}

async function install() {
  const { spawnSync } = await import('node:child_process');
  console.log('Installing the packages that Zarlen needs; this happens once.');
  const { status, error } = spawnSync('npm', ['ci', '--include=dev', '--loglevel=error'], {
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (error || status !== 0) throw plain('The packages could not be installed, for the reason above.');
}

function plain(message) {
  return Object.assign(new Error(message), { name: 'PlainError' });
}
