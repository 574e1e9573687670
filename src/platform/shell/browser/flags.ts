import type { BrowserProxy } from '../api.ts';

export interface BrowserOptions {
  binary: string;
  profileDirectory: string;
  /** The directory for the browser's temporary files, which a killed browser leaves behind. */
  temporaryDirectory: string;
  isHeadless: boolean;
  /** When false, the browser uses software rendering. */
  hasGpu?: boolean;
  /** The port that serves the pages. The browser maps port 80 of every "*.localhost" to it. */
  port: number;
  /** Returns the proxy to start with. By default the browser follows the system. */
  getProxy?: () => BrowserProxy | undefined;
  /** The languages that the user prefers. By default pages learn that of the browser's own texts. */
  languages?: string[];
  /** The window class by which the desktop groups our windows. */
  className: string;
  /** The websites that run on this machine, as in development. */
  sites?: {
    /** By host name. */
    ports: Readonly<Record<string, number>>;
    /** The digest of the key with which they prove themselves. */
    keyDigest: string;
  };
  /** Opens a debugging port for tests. The port number is written to the profile directory. */
  hasDebuggingPort: boolean;
}

export const appOrigin = 'http://app.localhost';

/** The browser starts on an empty page, because every user of the machine can read its command line. */
export const blankAddress = `${appOrigin}/~blank`;

/** Keep the browser from calling its maker's servers at every start. */
export const offlineFlags = [
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  // It would still ask these two for a signed-in account and for updates.
  '--gaia-url=https://accounts.invalid/',
  '--component-updater=url-source=https://updates.invalid/',
];

export const callingFeatures = [
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
  'OptimizationGuideModelDownloading',
  'OptimizationHints',
  'Translate',
];

/** Our windows show no address bar, but the browser would load its pop-ups at every start, in a process of their own. */
export const addressBarFeatures = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'];

/** They collect figures about hangs and habits for the browser's maker, which wakes an idle window. */
const reportingFeatures = [
  'EnableHangWatcher',
  'EnableHangWatcherOnGpuProcess',
  'SegmentationPlatform',
];

const disabledFeatures = [
  // It compiles module scripts again at every start, although their compiled code is in the browser's cache.
  'BackgroundResourceFetch',
  ...addressBarFeatures,
  ...reportingFeatures,
  ...callingFeatures,
];

/**
 * Returns the variables for a browser process. In a locale without Unicode, pages would never load if the path of the
 * profile had characters outside ASCII, as in the home folder of many users.
 */
export function browserEnvironment({
  profileDirectory,
  temporaryDirectory,
}: Pick<BrowserOptions, 'profileDirectory' | 'temporaryDirectory'>): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return {
    ...process.env,
    ...(!isUnicode && { LC_ALL: '', LC_CTYPE: 'C.UTF-8' }),
    TMPDIR: temporaryDirectory,
    // Windows has these names for it.
    TEMP: temporaryDirectory,
    TMP: temporaryDirectory,
    // Keep crash reports out of the folder of the user's own browser.
    BREAKPAD_DUMP_LOCATION: profileDirectory,
  };
}

export function browserFlags(options: BrowserOptions): string[] {
  const flags = [
    `--user-data-dir=${options.profileDirectory}`,
    `--host-resolver-rules=${resolverRules(options)}`,
    `--class=${options.className}`,
    '--remote-debugging-pipe',
    // This hides the warning about the resolver rules. The sandbox stays on.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-quic',
    ...offlineFlags,
    `--disable-features=${disabledFeatures.join()}`,
    // Our pages forbid their frames to take the focus from each other (`app-site.ts`).
    '--enable-features=BlockingFocusWithoutUserActivation',
    // Otherwise the browser asks for access to the user's keyring: on Linux, and on macOS.
    '--password-store=basic',
    '--use-mock-keychain',
    // In an administrator's session on Windows, the browser would start itself again, without our pipes.
    '--do-not-de-elevate',
    // Pages must keep running in the background.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
  ];
  flags.push(...proxyFlags(options.getProxy?.()));
  flags.push(...languageFlags(options.languages));
  if (options.sites) {
    flags.push(`--ignore-certificate-errors-spki-list=${options.sites.keyDigest}`);
  }
  if (!options.hasGpu) flags.push('--disable-gpu', '--disable-gpu-compositing');
  // The browser refuses to start as root with its sandbox.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  if (options.hasDebuggingPort) flags.push('--remote-debugging-port=0');
  flags.push(
    ...(options.isHeadless
      ? ['--headless=new', '--no-startup-window', '--screen-info={1920x1080}']
      : [`--app=${blankAddress}`, '--window-size=1280,800']),
  );
  return flags;
}

function resolverRules({ port, sites }: BrowserOptions): string {
  const ofSites = Object.entries(sites?.ports ?? {}).map(
    ([host, sitePort]) => `MAP ${host}:443 127.0.0.1:${sitePort}`,
  );
  return [`MAP *.localhost:80 127.0.0.1:${port}`, ...ofSites].join();
}

/** Tells pages which languages the user prefers. */
export function languageFlags(languages: readonly string[] = []): string[] {
  if (languages.length === 0) return [];
  return [
    `--accept-lang=${languages.join()}`,
    // Fields for dates and times follow their `lang` attribute instead of the browser.
    '--enable-blink-features=LangAttributeAwareFormControlUI',
  ];
}

/** The browser never sends loopback hosts, and so our own pages, to a proxy. */
function proxyFlags(proxy: BrowserProxy | undefined): string[] {
  if (proxy?.mode !== 'fixed') return proxy?.mode === 'direct' ? ['--no-proxy-server'] : [];
  return [`--proxy-server=${proxy.server}`, `--proxy-bypass-list=${proxy.bypass ?? ''}`];
}
