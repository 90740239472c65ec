import { readdir, readFile } from 'node:fs/promises';
import { basename } from 'node:path';

export const NOTICES = 'THIRD-PARTY-NOTICES.md';

const FONT = 'public/assets/fonts/NotoNaskhArabic-LICENSE.txt';

/** The licences of the packages from which the pages carry something: each asks to go along with it. */
export async function writeNotices(sources: readonly string[]): Promise<string> {
  // The last folder of packages in a path is the one that the file belongs to.
  const folders = sources.map((path) => /^.*node_modules\/(?:@[^/]+\/)?[^/]+(?=\/)/.exec(path)?.[0]);
  const packages = [...new Set(folders.filter((folder) => folder !== undefined))].sort();
  const notices = await Promise.all(packages.map(noticeOf));
  const font = await readFile(FONT, 'utf8');
  return `# Open-source licences\n\n${[...notices, `## Noto Naskh Arabic\n\n${font.trim()}`].join('\n\n')}\n`;
}

async function noticeOf(folder: string) {
  const { name, version, license } = JSON.parse(await readFile(`${folder}/package.json`, 'utf8'));
  const file = (await readdir(folder)).find((one) => /^licen[cs]e/i.test(basename(one)));
  const text = file ? (await readFile(`${folder}/${file}`, 'utf8')).trim() : `Licence: ${license}`;
  return `## ${name} ${version}\n\n${text}`;
}
