import path from 'node:path';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { BrowserType, RecommendedBrowser } from '#shared/mcp/recommended.ts';

interface Deps {
  platform: string;
  runProgram: RunProgram;
  homeDirectory: string;
  exists: (file: string) => Promise<boolean>;
}

const displayNames: Readonly<Record<BrowserType, string>> = {
  chrome: 'Google Chrome',
  chromium: 'Chromium',
  edge: 'Microsoft Edge',
  skorv: 'Skorv',
  harmony: 'HarmonyOS Browser',
};

/** The browser to recommend if the user's default one is not supported. */
const browserPriority = ['chrome', 'edge', 'skorv', 'chromium'] as const;

const harmonyRecommendation: RecommendedBrowser = {
  type: 'harmony',
  name: displayNames.harmony,
  installed: true,
  isDefault: true,
};

const typesByProgId = new Map<string, BrowserType>([
  ['ChromeHTML', 'chrome'],
  ['ChromiumHTM', 'chromium'],
  ['MSEdgeHTM', 'edge'],
  ['SkorvHTML', 'skorv'],
]);

const typesByBundleId = new Map<string, BrowserType>([
  ['com.google.chrome', 'chrome'],
  ['com.microsoft.edgemac', 'edge'],
  ['com.skorv.browser', 'skorv'],
]);

const typesByDesktopFile = new Map<string, BrowserType>([
  ['google-chrome.desktop', 'chrome'],
  ['google-chrome-stable.desktop', 'chrome'],
  ['chromium.desktop', 'chromium'],
  ['chromium-browser.desktop', 'chromium'],
  ['chromium_chromium.desktop', 'chromium'],
  ['microsoft-edge.desktop', 'edge'],
  ['microsoft-edge-stable.desktop', 'edge'],
  ['skorv-browser.desktop', 'skorv'],
]);

const linuxPrograms: readonly (readonly [BrowserType, readonly string[]])[] = [
  ['chrome', ['/usr/bin/google-chrome', '/usr/bin/google-chrome-stable']],
  ['chromium', ['/usr/bin/chromium', '/usr/bin/chromium-browser', '/snap/bin/chromium']],
  ['edge', ['/usr/bin/microsoft-edge', '/usr/bin/microsoft-edge-stable']],
  ['skorv', ['/usr/bin/skorv-browser']],
];

const macApplications: readonly (readonly [BrowserType, string])[] = [
  ['chrome', 'Google Chrome.app'],
  ['chromium', 'Chromium.app'],
  ['edge', 'Microsoft Edge.app'],
  ['skorv', 'Skorv.app'],
];

const appPathsKey = String.raw`HKLM\SOFTWARE\Microsoft\Windows\CurrentVersion\App Paths`;
const userChoiceKey = String.raw`HKCU\Software\Microsoft\Windows\Shell\Associations\UrlAssociations\http\UserChoice`;
const skorvCommandKey = String.raw`HKCU\SOFTWARE\Clients\StartMenuInternet\Skorv\shell\open\command`;
const macHttpHandler = 'LSHandlerURLScheme = http';
const macHandlerBefore = /LSHandlerRoleAll = "(com\.[^"]*)";\s*$/;

/** Finds the browsers that the browser connector can use. A failed probe counts as no answer. */
export class BrowserDetection {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async detectRecommendedBrowser(): Promise<RecommendedBrowser | undefined> {
    const { platform } = this.#deps;
    if (isHarmony(platform)) return harmonyRecommendation;
    const [preferred, installed] = await this.#detect(platform);
    const isDefault = preferred !== undefined && installed.includes(preferred);
    const type = isDefault ? preferred : browserPriority.find((each) => installed.includes(each));
    return type && { type, name: displayNames[type], installed: true, isDefault };
  }

  async detectWindowsDefaultBrowser(): Promise<BrowserType | undefined> {
    const output = await this.#probe('reg', ['query', userChoiceKey, '/v', 'ProgId']);
    const progId = /REG_SZ\s+(\S+)/.exec(output)?.[1];
    return progId === undefined ? undefined : typesByProgId.get(progId);
  }

  async detectMacOSDefaultBrowser(): Promise<BrowserType | undefined> {
    const domain = 'com.apple.LaunchServices/com.apple.launchservices.secure';
    const output = await this.#probe('defaults', ['read', domain, 'LSHandlers']);
    const index = output.indexOf(macHttpHandler);
    const bundleId = index >= 0 ? macHandlerBefore.exec(output.slice(0, index))?.[1] : undefined;
    return bundleId === undefined ? undefined : typesByBundleId.get(bundleId.toLowerCase());
  }

  async detectLinuxDefaultBrowser(): Promise<BrowserType | undefined> {
    const output = await this.#probe('xdg-settings', ['get', 'default-url-scheme-handler', 'http']);
    return typesByDesktopFile.get(output.trim());
  }

  async detectWindowsInstalledBrowsers(): Promise<BrowserType[]> {
    const [chrome, edge, hasSkorv] = await Promise.all([
      this.detectBrowserViaRegistry('chrome.exe'),
      this.detectBrowserViaRegistry('msedge.exe'),
      this.detectSkorvWindows(),
    ]);
    return [
      ...(chrome ? (['chrome'] as const) : []),
      ...(edge ? (['edge'] as const) : []),
      ...(hasSkorv ? (['skorv'] as const) : []),
    ];
  }

  detectLinuxInstalledBrowsers(): Promise<BrowserType[]> {
    return this.#findInstalled(linuxPrograms);
  }

  /** Returns the path under which Windows knows an executable. */
  async detectBrowserViaRegistry(executableName: string): Promise<string | undefined> {
    const output = await this.#probe('reg', ['query', `${appPathsKey}\\${executableName}`, '/ve']);
    return readRegistryText(output);
  }

  async detectSkorvWindows(): Promise<boolean> {
    const { homeDirectory: home, exists } = this.#deps;
    const registered = await this.getSkorvPathFromRegistry();
    const candidates = [
      ...(registered ? [registered] : []),
      path.win32.join(home, String.raw`AppData\Local\Programs\Skorv\skorv.exe`),
      path.win32.join(home, String.raw`AppData\Local\Skorv\Application\skorv.exe`),
      String.raw`C:\Program Files\Skorv\skorv.exe`,
      String.raw`C:\Program Files (x86)\Skorv\skorv.exe`,
    ];
    return (await Promise.all(candidates.map(exists))).includes(true);
  }

  async getSkorvPathFromRegistry(): Promise<string | undefined> {
    const command = readRegistryText(await this.#probe('reg', ['query', skorvCommandKey, '/ve']));
    return /^"?(.*?\.exe)/i.exec(command ?? '')?.[1];
  }

  #detect(platform: string): Promise<[BrowserType | undefined, BrowserType[]]> {
    if (platform === 'win32') {
      return Promise.all([
        this.detectWindowsDefaultBrowser(),
        this.detectWindowsInstalledBrowsers(),
      ]);
    }
    if (platform === 'darwin') {
      return Promise.all([this.detectMacOSDefaultBrowser(), this.#detectMacInstalledBrowsers()]);
    }
    return Promise.all([this.detectLinuxDefaultBrowser(), this.detectLinuxInstalledBrowsers()]);
  }

  #detectMacInstalledBrowsers(): Promise<BrowserType[]> {
    const folders = ['/Applications', path.posix.join(this.#deps.homeDirectory, 'Applications')];
    return this.#findInstalled(
      macApplications.map(([type, name]) => [type, folders.map((folder) => `${folder}/${name}`)]),
    );
  }

  async #findInstalled(
    candidates: readonly (readonly [BrowserType, readonly string[]])[],
  ): Promise<BrowserType[]> {
    const found = await Promise.all(
      candidates.map(async ([type, files]) =>
        (await Promise.all(files.map(this.#deps.exists))).includes(true) ? [type] : [],
      ),
    );
    return found.flat();
  }

  /** Returns the program's output, or empty text if it fails. */
  async #probe(file: string, args: string[]): Promise<string> {
    const { exitCode, stdout } = await this.#deps.runProgram(file, args);
    return exitCode === 0 ? stdout : '';
  }
}

function readRegistryText(output: string): string | undefined {
  return /REG_SZ\s+(.*)/.exec(output)?.[1]?.trim() || undefined;
}
