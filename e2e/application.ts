import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { onTestFinished, vi } from 'vitest';

export interface Application {
  /** The main window. */
  page: Page;
  process: ChildProcess;
  /** Asks the application to end, as the system does, and answers its exit code. */
  quit: () => Promise<number | null>;
}

/** Runs the built application without a display; everything it keeps lies in the home directory given. */
export function launch(home: string, args: string[] = []): ChildProcess {
  const shell = { SHELL_MODE: 'headless', SHELL_TEST: '1' };
  const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: undefined, ...shell };
  const child = spawn(process.execPath, ['dist/main/index.js', ...args], { env, stdio: 'ignore' });
  onTestFinished(() => void child.kill('SIGKILL'));
  return child;
}

export async function exitCode(child: ChildProcess): Promise<number | null> {
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
  return child.exitCode;
}

/** Resolves when the main window shows its page. */
export async function startApplication(home: string, args: string[] = []): Promise<Application> {
  const profile = path.join(home, '.config/ZevudAzevUD/shell/browser');
  const portFile = path.join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const child = launch(home, args);
  const waiting = { timeout: 20_000, interval: 20 };
  const port = await vi.waitFor(() => /^\d+/.exec(readFileSync(portFile, 'utf8'))![0], waiting);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await vi.waitFor(() => {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const main = pages.find((candidate) => candidate.url().endsWith('/index.html'));
    if (!main) throw new Error('The main window is not there yet');
    return main;
  }, waiting);
  await page.locator('#root > *').first().waitFor();
  return {
    page,
    process: child,
    async quit() {
      child.kill('SIGTERM');
      return exitCode(child);
    },
  };
}
