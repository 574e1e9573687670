import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { waitForFileApplicationLauncher } from '../launcher.ts';
import type { ApplicationList, FileApplicationProvider, LaunchHooks } from '../provider.ts';
import {
  dataDirectories,
  desktopIdPattern,
  findDesktopFile,
  parseSection,
} from './desktop-files.ts';

interface Deps {
  env: NodeJS.ProcessEnv;
  /** Runs `gio` and returns its output. */
  run: (args: string[]) => Promise<string>;
  configDirectory: () => string;
  readIcon?: (file: string) => Promise<string | null>;
}

interface Associations {
  defaultId: string | null;
  ids: string[];
}

const themeNamePattern = /^\w[\w .+-]*$/;
const themeSettings = [
  ['gtk-4.0/settings.ini', 'Settings', 'gtk-icon-theme-name'],
  ['gtk-3.0/settings.ini', 'Settings', 'gtk-icon-theme-name'],
  ['kdeglobals', 'Icons', 'Theme'],
] as const;
const iconFolders = [
  '32x32/apps',
  '48x48/apps',
  'apps/48',
  'scalable/apps',
  '128x128/apps',
  '256x256/apps',
];

/** Reads the desktop's own registry of applications. */
export class LinuxFileApplicationProvider implements FileApplicationProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(file: string): Promise<ApplicationList> {
    const { defaultId, ids } = await this.associations(file);
    const themes = await this.iconThemes();
    const apps = await Promise.all(
      (await this.#desktopApplications(ids)).map(async ({ iconName, ...app }) => {
        const iconPath = iconName && this.#iconPath(iconName, themes);
        const icon = iconPath && (await this.#deps.readIcon?.(iconPath).catch(() => null));
        return { ...app, icon: icon || null };
      }),
    );
    const hasDefault = apps.some(({ identifier }) => identifier === defaultId);
    return { apps, defaultAppIdentifier: hasDefault ? defaultId : null };
  }

  async open(file: string, desktopId: string, hooks: LaunchHooks = {}): Promise<void> {
    if (!desktopIdPattern.test(desktopId)) {
      throw new Error('Invalid Linux desktop application identifier');
    }
    if (!(await this.associations(file)).ids.includes(desktopId)) {
      throw new Error('Application is not registered for this file type');
    }
    const [app] = await this.#desktopApplications([desktopId]);
    if (!app) throw new Error('Linux desktop application is unavailable');
    await hooks.beforeLaunch?.();
    const launch = this.#deps.run(['launch', app.path, file]);
    await waitForFileApplicationLauncher(launch, hooks.onUnavailable);
  }

  async openInBrowser(file: string, beforeLaunch?: () => Promise<void>): Promise<void> {
    const { defaultId } = await this.#associationsOfType('x-scheme-handler/https');
    if (!defaultId) throw new Error('Default Linux browser is unavailable');
    const [app] = await this.#desktopApplications([defaultId]);
    if (!app) throw new Error('Default Linux browser desktop application is unavailable');
    await beforeLaunch?.();
    await this.#deps.run(['launch', app.path, pathToFileURL(file).href]);
  }

  /** Returns the file's applications: the default, then the recommended ones, then the others. */
  async associations(file: string): Promise<Associations> {
    const info = await this.#deps.run(['info', '--attributes=standard::content-type', '--', file]);
    const type = /^[ \t]*standard::content-type:[ \t]*(\w\S*)/m.exec(info)?.[1];
    if (!type) throw new Error('GIO did not return a file content type');
    return this.#associationsOfType(type);
  }

  localizedName(entries: Map<string, string>, fallback: string): string {
    const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = this.#deps.env;
    const keys = (LANGUAGE || LC_ALL || LC_MESSAGES || LANG || 'C').split(':').flatMap((entry) => {
      const full = entry.replace(/\.[^@]*/, '');
      const [locale = '', modifier] = full.split('@');
      const language = locale.split('_')[0]!;
      return [full, locale, ...(modifier ? [`${language}@${modifier}`] : []), language];
    });
    const translated = keys.map((key) => entries.get(`Name[${key}]`)).find(Boolean);
    return translated ?? entries.get('Name') ?? fallback;
  }

  async iconThemes(): Promise<string[]> {
    const { env, configDirectory } = this.#deps;
    const configured = await Promise.all(
      themeSettings.map(async ([file, section, key]) =>
        (await readSection(path.join(configDirectory(), file), section)).get(key),
      ),
    );
    const isKde = env.XDG_CURRENT_DESKTOP?.split(':').includes('KDE');
    const theme = [env.XDG_ICON_THEME, ...configured].find((name) =>
      themeNamePattern.test(name ?? ''),
    );
    return [theme ?? (isKde ? 'breeze' : 'Adwaita'), 'hicolor'];
  }

  async #associationsOfType(type: string): Promise<Associations> {
    let defaultId: string | null = null;
    const [recommended, registered]: [string[], string[]] = [[], []];
    let section: string[] | undefined;
    for (const raw of (await this.#deps.run(['mime', type])).split('\n')) {
      const line = raw.trim();
      const named = /^Default application for .*: (.*)/.exec(line)?.[1];
      if (named !== undefined) {
        defaultId = desktopIdPattern.test(named) ? named : null;
        section = undefined;
      } else if (line === 'Registered applications:') section = registered;
      else if (line === 'Recommended applications:') section = recommended;
      else if (desktopIdPattern.test(line)) section?.push(line);
    }
    const ids = new Set([...(defaultId ? [defaultId] : []), ...recommended, ...registered]);
    return { defaultId, ids: [...ids] };
  }

  async #desktopApplications(ids: string[]) {
    const apps = [];
    for (const identifier of ids) {
      const file = findDesktopFile(identifier, this.#deps.env);
      if (!file) continue;
      const entries = await readSection(file, 'Desktop Entry');
      if (entries.size === 0 || entries.get('Hidden') === 'true') continue;
      const name = this.localizedName(entries, path.basename(identifier, '.desktop'));
      apps.push({ identifier, path: file, name, iconName: entries.get('Icon') });
    }
    return apps;
  }

  #iconPath(iconName: string, themes: string[]): string | undefined {
    if (path.isAbsolute(iconName)) return iconName;
    const folders = themes.flatMap((theme) => iconFolders.map((size) => `icons/${theme}/${size}`));
    return [...folders, 'pixmaps']
      .flatMap((folder) =>
        dataDirectories(this.#deps.env).map((root) => path.join(root, folder, iconName)),
      )
      .flatMap((stem) => [`${stem}.png`, `${stem}.svg`])
      .find((file) => existsSync(file));
  }
}

async function readSection(file: string, section: string): Promise<Map<string, string>> {
  return parseSection(await readFile(file, 'utf8').catch(() => ''), section);
}
