import { randomInt } from 'node:crypto';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';

const titleVariable = 'NUVIKWORK_WINDOW_TITLE';
const findWindow = 'public static extern IntPtr FindWindow(IntPtr className, string windowName);';
const findWindowScript = [
  `Add-Type -Namespace NuvikWork -Name User32 -MemberDefinition '[DllImport("user32.dll", CharSet = CharSet.Unicode)] ${findWindow}'`,
  `[NuvikWork.User32]::FindWindow([IntPtr]::Zero, $env:${titleVariable}).ToInt64()`,
].join('; ');

const timeout = 20_000;
/** Both take no space, so the user does not see that the title is marked. */
const invisible = ['\u{2060}', '\u{2063}'] as const;
const markLength = 32;

/** Finds the handle of a window on Windows. Returns undefined if there is none, for example for a page in a browser's tab. */
export async function findWindowHandle(
  { page }: Pick<ShellWindow, 'page'>,
  runProgram: RunProgram,
): Promise<number | undefined> {
  const mark = Array.from({ length: markLength }, () => invisible[randomInt(2)]).join('');
  const title = await page.evaluate(`document.title += ${JSON.stringify(mark)}`);
  try {
    const env = { ...process.env, [titleVariable]: String(title) };
    const args = ['-NoProfile', '-NonInteractive', '-Command', findWindowScript];
    const result = await runProgram(resolvePowerShellExecutable(), args, { env, timeout });
    return result.exitCode === 0 ? Number(result.stdout) || undefined : undefined;
  } finally {
    await page.evaluate(`document.title = document.title.replace(${JSON.stringify(mark)}, '')`);
  }
}
