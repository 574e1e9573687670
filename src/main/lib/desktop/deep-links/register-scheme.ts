import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { NON_CHINESE_DISPLAY_NAME, PRODUCT_DISPLAY_NAMES } from '#shared/profile/product.ts';

/** The lines of a desktop entry that name the application in each language. */
export const desktopEntryNames = [
  `Name=${NON_CHINESE_DISPLAY_NAME}`,
  `Name[zh]=${PRODUCT_DISPLAY_NAMES.zhHans}`,
  `Name[zh_HK]=${PRODUCT_DISPLAY_NAMES.zhHant}`,
  `Name[zh_TW]=${PRODUCT_DISPLAY_NAMES.zhHant}`,
];

interface Deps {
  platform: NodeJS.Platform;
  /** The folder in which the desktop looks for the user's applications, on Linux. */
  applicationsFolder: string;
  /** The scheme of the application's links, which is also the name of its desktop entry. */
  scheme: string;
  icon: string;
  /** The program that opens a link, and its arguments without the link. */
  command: readonly string[];
  runProgram: RunProgram;
  log: CategoryLogger;
}

/**
 * Makes the system open the application's links with it, and on Windows also its packages. On Linux, lists it among the
 * applications. Does nothing if that is done, and on systems where the installation takes care of it.
 */
export async function registerLinkScheme(deps: Deps): Promise<void> {
  if (deps.platform === 'linux') await registerOnLinux(deps);
  else if (deps.platform === 'win32') await registerOnWindows(deps);
}

async function registerOnLinux(deps: Deps): Promise<void> {
  const { applicationsFolder, scheme, icon, command } = deps;
  const file = path.join(applicationsFolder, `${scheme}.desktop`);
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    ...desktopEntryNames,
    `Icon=${icon}`,
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    `StartupWMClass=${scheme}`,
    `MimeType=x-scheme-handler/${scheme};`,
    'Categories=Office;',
    '',
  ].join('\n');
  if ((await readFile(file, 'utf8').catch(() => '')) === entry) return;
  await mkdir(applicationsFolder, { recursive: true });
  await writeFile(file, entry);
  await run(deps, 'xdg-mime', ['default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`]);
}

async function registerOnWindows(deps: Deps): Promise<void> {
  const { scheme, command } = deps;
  const packageType = `${scheme}.Nkapp`;
  const open = [...command, '%1'].map((part) => `"${part}"`).join(' ');
  const add = (key: string, ...value: string[]): Promise<void> =>
    run(deps, 'reg.exe', ['add', `HKCU\\Software\\Classes\\${key}`, ...value, '/f']);
  await add(scheme, '/ve', '/d', `URL:${NON_CHINESE_DISPLAY_NAME}`);
  await add(scheme, '/v', 'URL Protocol', '/d', '');
  await add(`${scheme}\\shell\\open\\command`, '/ve', '/d', open);
  await add(`${packageType}\\shell\\open\\command`, '/ve', '/d', open);
  await add('.nkapp', '/ve', '/d', packageType);
}

async function run({ runProgram, log }: Deps, program: string, args: string[]): Promise<void> {
  const { exitCode, stderr } = await runProgram(program, args);
  if (exitCode !== 0) log.warn('The system did not take over the link scheme', { program, stderr });
}

/** Escapes twice, for the quoted argument and for the file, in which "%" also begins a field code. */
export function quoteForDesktopEntry(argument: string): string {
  const quoted = argument.replaceAll(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%');
  return `"${quoted.replaceAll('\\', String.raw`\\`)}"`;
}
