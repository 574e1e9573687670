import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { readTrayMenu, waitForTray, waitForTrayEnd } from './tray-reader.ts';
import { waitUntil } from './wait-until.ts';

const programs = [
  'Xvfb',
  'dbus-daemon',
  'openbox',
  'dunst',
  'xfce4-panel',
  'xdotool',
  'wmctrl',
  'xev',
];

export interface ShownNotification {
  application: string;
  title: string;
  body: string;
}

export interface TestDesktop {
  /** The environment for programs that use this desktop: its display, bus and an empty home directory. */
  readonly environment: NodeJS.ProcessEnv;
  /** Runs a program on the desktop and returns its output. */
  run(program: string, ...args: string[]): Promise<string>;
  /** Puts the window of another program in front. Its title is "Other program". */
  openOtherProgram(): Promise<void>;
  /** Returns the title of the window that has the focus. */
  focusedWindow(): Promise<string>;
  /** Presses a key combination such as "ctrl+shift+k", as the user would, whichever program is in front. */
  pressKeys(...keys: string[]): Promise<void>;
  /** Returns every notification shown so far, oldest first. */
  notifications(): ShownNotification[];
  /** Clicks the newest notification that is still on screen. */
  clickNotification(): Promise<void>;
  /** Clicks the first icon in the tray. */
  clickTrayIcon(): Promise<void>;
  /** Returns the labels of the menu of the application's tray icon. A separator has an empty label. */
  trayMenu(): Promise<string[]>;
  /** Opens the menu of the first tray icon and chooses the entry with this label. */
  chooseFromTray(label: string): Promise<void>;
  /** Ends the panel, and its tray with it. */
  stopPanel(): Promise<void>;
  startPanel(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Starts an X11 desktop without a screen: a display, a session bus, a window manager, a notification daemon and a
 * panel with a tray. `environment` leads a program to it.
 */
export async function startDesktop(): Promise<TestDesktop> {
  requirePrograms();
  const home = mkdtempSync(path.join(tmpdir(), 'test-desktop-'));
  const runtimeDirectory = path.join(home, 'run');
  mkdirSync(runtimeDirectory, { mode: 0o700 });
  const shownFile = path.join(home, 'notifications');
  writeFileSync(shownFile, '');
  writeConfiguration(home, shownFile);

  const environment: NodeJS.ProcessEnv = {
    ...process.env,
    HOME: home,
    XDG_RUNTIME_DIR: runtimeDirectory,
    XDG_CONFIG_HOME: path.join(home, '.config'),
    NO_AT_BRIDGE: '1',
  };
  const children: ChildProcess[] = [];
  const start = (program: string, ...args: string[]): ChildProcess => {
    const child = spawn(program, args, { env: environment, stdio: ['ignore', 'pipe', 'ignore'] });
    children.push(child);
    return child;
  };
  let panel: ChildProcess | undefined;
  const end = async (child: ChildProcess): Promise<void> => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, 'exit');
    // The panel can hang for ever when it is asked to end.
    child.kill(child === panel ? 'SIGKILL' : 'SIGTERM');
    await ended;
  };
  const stop = async (): Promise<void> => {
    // The display ends last, so that the others can leave it in order.
    for (const child of children.toReversed()) await end(child);
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  };

  const run = async (program: string, ...args: string[]): Promise<string> => {
    const { stdout } = await promisify(execFile)(program, args, { env: environment });
    return stdout.trim();
  };
  // Nothing has the focus for a moment while it moves.
  const focusedWindow = (): Promise<string> =>
    run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '');
  const clickTray = (button: string): Promise<string> =>
    run('xdotool', 'mousemove', '14', '16', 'click', button);
  const listTrayWindows = (): Promise<string> =>
    run('xdotool', 'search', '--onlyvisible', '--class', 'wrapper');
  // A window can vanish while xdotool looks at it.
  const countTrayWindows = async (): Promise<number> =>
    (await listTrayWindows().catch(listTrayWindows)).split('\n').length;
  const busAddress = (): string => environment.DBUS_SESSION_BUS_ADDRESS!;
  const startPanel = async (): Promise<void> => {
    panel = start('xfce4-panel', '--sm-client-disable');
    panel.stdout?.resume();
    await waitForTray(busAddress());
  };

  try {
    // Xvfb itself would take the number of a display that has just ended, and whose programs may still look for it.
    const display = `:${randomInt(100, 20_000)}`;
    const screen = ['-screen', '0', '1280x800x24', '-nolisten', 'tcp', '-noreset'];
    await firstLine(start('Xvfb', display, '-displayfd', '1', ...screen));
    environment.DISPLAY = display;
    const bus = start('dbus-daemon', '--session', '--nofork', '--print-address=1');
    environment.DBUS_SESSION_BUS_ADDRESS = await firstLine(bus);
    start('openbox').stdout?.resume();
    start('dunst').stdout?.resume();
    await startPanel();
  } catch (error) {
    await stop();
    throw error;
  }

  return {
    environment,
    run,
    stop,
    async openOtherProgram() {
      start('xev', '-name', 'Other program', '-geometry', '300x200+900+500').stdout?.resume();
      await waitUntil(async () => (await focusedWindow()) === 'Other program');
    },
    focusedWindow,
    async pressKeys(...keys) {
      await run('xdotool', 'key', ...keys);
    },
    notifications: () =>
      readFileSync(shownFile, 'utf8')
        .split('\0')
        .slice(0, -1)
        .map((entry) => {
          const [application = '', title = '', body = ''] = entry.split('\u0001');
          return { application, title, body };
        }),
    async clickNotification() {
      await run('dunstctl', 'action', '0');
    },
    async clickTrayIcon() {
      await clickTray('1');
    },
    trayMenu: async () => (await readTrayMenu(busAddress())).map(({ label }) => label),
    async chooseFromTray(label) {
      const entries = (await readTrayMenu(busAddress())).filter((entry) => entry.isSelectable);
      const steps = entries.findIndex((entry) => entry.label === label) + 1;
      if (steps === 0) throw new Error(`The tray menu has no entry "${label}"`);
      const windows = await countTrayWindows();
      await clickTray('3');
      await waitUntil(async () => (await countTrayWindows()) > windows);
      await run('xdotool', 'key', ...Array<string>(steps).fill('Down'), 'Return');
      await waitUntil(async () => (await countTrayWindows()) === windows);
    },
    async stopPanel() {
      if (panel) await end(panel);
      await waitForTrayEnd(busAddress());
    },
    startPanel,
  };
}

function requirePrograms(): void {
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  const missing = programs.filter(
    (program) => !folders.some((folder) => existsSync(path.join(folder, program))),
  );
  if (missing.length === 0) return;
  throw new Error(
    `The test desktop needs ${missing.join(', ')}. "npm test" installs them on Debian.`,
  );
}

async function firstLine(child: ChildProcess): Promise<string> {
  const [line] = await Promise.race([
    once(child.stdout!, 'data'),
    once(child, 'exit').then(() => {
      throw new Error(`${child.spawnfile} ended at once`);
    }),
  ]);
  return String(line).trim();
}

function writeConfiguration(home: string, shownFile: string): void {
  const write = (file: string, text: string): string => {
    const target = path.join(home, '.config', file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text, { mode: 0o755 });
    return target;
  };
  // The daemon runs this for each notification that it shows.
  const record = write(
    'dunst/record.sh',
    `#!/bin/sh\nprintf '%s\\001%s\\001%s\\000' "$DUNST_APP_NAME" "$DUNST_SUMMARY" "$DUNST_BODY" >> '${shownFile}'\n`,
  );
  write(
    'dunst/dunstrc',
    `[global]\norigin = bottom-right\nmarkup = full\nidle_threshold = 0\n[record]\nsummary = "*"\nscript = ${record}\n`,
  );
  const value = (name: string, type: string, text: string): string =>
    `<property name="${name}" type="${type}" value="${text}"/>`;
  const list = '<value type="int" value="1"/>';
  write(
    'xfce4/xfconf/xfce-perchannel-xml/xfce4-panel.xml',
    `<channel name="xfce4-panel" version="1.0">${value('configver', 'int', '2')}
<property name="panels" type="array">${list}<property name="panel-1" type="empty">
${value('position', 'string', 'p=6;x=0;y=0')}${value('length', 'uint', '100')}${value('position-locked', 'bool', 'true')}
${value('size', 'uint', '32')}<property name="plugin-ids" type="array">${list}</property></property></property>
<property name="plugins" type="empty">${value('plugin-1', 'string', 'systray')}</property></channel>`,
  );
}
