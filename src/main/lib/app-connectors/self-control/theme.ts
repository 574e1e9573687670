import type { ShellWindow } from '#platform/shell/api.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';

interface Deps {
  getWindow: () => ShellWindow | undefined;
  platform: string;
  runProgram: RunProgram;
}

/** The program that reports the system's preference, and what its output contains in dark mode. */
const systemQueries: Readonly<Record<string, [file: string, args: string[], dark: RegExp]>> = {
  linux: ['gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme'], /prefer-dark/],
  darwin: ['/usr/bin/defaults', ['read', '-g', 'AppleInterfaceStyle'], /dark/i],
  win32: [
    'reg.exe',
    [
      'query',
      String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize`,
      '/v',
      'AppsUseLightTheme',
    ],
    /0x0\b/,
  ],
};

/** Returns the theme that the window shows, or else the one that the system prefers. */
export async function readThemeBrightnessFromRenderer(deps: Deps): Promise<'dark' | 'light'> {
  const window = deps.getWindow();
  if (window && !window.isClosed) {
    try {
      const isDark = await window.page.evaluate(
        "(document.documentElement.getAttribute('data-theme') ?? '').includes('dark')",
      );
      return isDark === true ? 'dark' : 'light';
    } catch {
      // The page may be loading, or run in a browser that the application cannot reach.
    }
  }
  return readSystemTheme(deps);
}

async function readSystemTheme({
  platform,
  runProgram,
}: Pick<Deps, 'platform' | 'runProgram'>): Promise<'dark' | 'light'> {
  const query = Object.hasOwn(systemQueries, platform) ? systemQueries[platform] : undefined;
  if (!query) return 'light';
  const [file, args, dark] = query;
  const { stdout } = await runProgram(file, args, { timeout: 3000 });
  return dark.test(stdout) ? 'dark' : 'light';
}
