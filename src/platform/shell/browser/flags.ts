export interface BrowserOptions {
  binary: string;
  profileDirectory: string;
  /** Where it leaves things when it is killed. */
  temporaryDirectory: string;
  isHeadless: boolean;
  /** Without, everything is drawn by software. */
  hasGpu?: boolean;
  /** Where pages are served; for the browser it is port 80 of every "*.localhost". */
  port: number;
  /** Names the windows for the desktop. */
  className: string;
  /** Lets tests drive the pages beside us; the profile directory then names the port. */
  hasDebuggingPort: boolean;
}

export const appOrigin = 'http://app.localhost';

/** A page with nothing in it: every user of the machine can read the address in the list of processes. */
export const blankAddress = `${appOrigin}/~blank`;

export function browserFlags(options: BrowserOptions): string[] {
  const flags = [
    `--user-data-dir=${options.profileDirectory}`,
    `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${options.port}`,
    `--class=${options.className}`,
    '--remote-debugging-pipe',
    // Hides the warning that the resolver rules bring; the sandbox stays on.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-quic',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-features=Translate',
    '--password-store=basic',
    // A page goes on working while nobody looks at it.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
  ];
  if (!options.hasGpu) flags.push('--disable-gpu', '--disable-gpu-compositing');
  // The browser refuses to start as root with its sandbox.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  if (options.hasDebuggingPort) flags.push('--remote-debugging-port=0');
  flags.push(
    ...(options.isHeadless
      ? ['--headless=new', '--no-startup-window']
      : [`--app=${blankAddress}`, '--window-size=1280,800']),
  );
  return flags;
}
