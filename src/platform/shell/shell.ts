import path from 'node:path';
import type { Notifications, Shell, ShellMode, ShellOptions } from './api.ts';
import { ShellApplication } from './application.ts';
import { Browser } from './browser/browser.ts';
import { findBrowser } from './browser/find.ts';
import { appOrigin, type BrowserOptions } from './browser/flags.ts';
import { Admission } from './host/admission.ts';
import { AppAddresses } from './host/app-addresses.ts';
import { AppSite } from './host/app-site.ts';
import { ShellGuests } from './guests/guests.ts';
import type { HostWindow } from './host/host-window.ts';
import { IpcHub } from './host/ipc.ts';
import { PageTools } from './host/page-tools.ts';
import { SchemeRegistry } from './host/scheme-registry.ts';
import { ShellServer } from './host/server.ts';
import { ShellState } from './host/shell-state.ts';
import { WindowRegistry } from './host/window-registry.ts';
import { InstanceLock } from './native/instance-lock.ts';
import {
  BusConnection,
  sessionBusAddress,
  systemBusAddress,
} from './native/dbus/bus-connection.ts';
import { isKeyringUnlocked } from './native/dbus/keyring-lock.ts';
import { createDesktopServices, withoutDesktop } from './native/desktop-services.ts';
import { toReachable } from './native/outside.ts';
import { PageClipboard, PageNotifications } from './native/page-services.ts';
import { PageDialogs } from './native/page-dialogs.ts';
import { PowerWatch } from './native/power-watch.ts';
import { LockWatch } from './native/lock-watch.ts';
import { SleepWatch } from './native/sleep-watch.ts';
import { openKeyringEntry, SecretBox } from './native/secret-box.ts';
import { nativeSystem } from './native/systems.ts';
import { createCodec } from './page/codec.ts';
import { translate } from './texts.ts';

/** Assembles the shell. Nothing starts until one of its services is called. */
export function createShell(
  options: ShellOptions,
  environment = process.env,
  platform = process.platform,
): Shell {
  const { id, dataDirectory, language, log } = options;
  const ownDirectory = path.join(dataDirectory, 'shell');
  const binary = findBrowser(environment);
  const mode = options.mode ?? chooseMode(binary, environment, platform);
  const memory = new ShellState(path.join(ownDirectory, 'memory.json'));
  const origin = (): string => {
    return app.mode === 'any-browser' ? `${appOrigin}:${server.port}` : appOrigin;
  };

  const admission = new Admission<HostWindow>();
  const ipc = new IpcHub({ codec: createCodec(), log, documents: () => windows.documents() });
  const addresses = new AppAddresses({ admission, origin });
  const fallback: Notifications = { show: (notice) => pageNotifications.show(notice) };
  const desktop =
    mode === 'headless'
      ? withoutDesktop(fallback)
      : createDesktopServices({
          platform,
          environment,
          id,
          name: options.name ?? (() => id),
          pageNotifications: fallback,
          log,
        });
  const windows = new WindowRegistry({
    addresses,
    ipc,
    toLogicalAddress: (url) => schemes.toLogicalAddress(url),
    nativeWindows: desktop.nativeWindows,
    log,
  });
  const schemes = new SchemeRegistry({ secret: () => memory.read().schemeSecret, origin });
  const site = new AppSite({
    pagesDirectory: options.pagesDirectory,
    pagePolicy: options.pagePolicy,
    admission,
    ipc,
    schemeKeys: () => schemes.keys,
    refusalText: () => translate(language(), 'shell.refused'),
    log,
  });
  const server = new ShellServer({
    findSite: (host) => (host === 'app.localhost' ? site : schemes.findSite(host)),
    log,
  });
  const tools = new PageTools({ ipc, windows });
  const pageNotifications = new PageNotifications({ tools, ipc });
  const lock = new InstanceLock({ directory: dataDirectory, log });
  const dialogs = new PageDialogs({ tools, windows, ipc, memory, language });
  const guests = new ShellGuests({
    binary,
    directory: ownDirectory,
    temporaryDirectory: () => lock.temporaryDirectory,
    ipc,
    windows,
    dialogs,
    language,
    systemLanguages: options.systemLanguages,
    toReachable(url) {
      const addressMap = options.readAddressMap?.();
      const isSite = addressMap?.sites?.hosts.includes(new URL(url).hostname);
      return addressMap && !isSite ? toReachable(url, addressMap) : url;
    },
    isServicePort: (port) => Object.values(options.readAddressMap?.()?.hosts ?? {}).includes(port),
    readSites() {
      const { sites, hosts = {} } = options.readAddressMap?.() ?? {};
      if (!sites) return undefined;
      const { hosts: names, keyDigest } = sites;
      return { findPort: (host) => (names.includes(host) ? hosts[host] : undefined), keyDigest };
    },
    openDevToolsWindow: (url) => app.openDevToolsWindow(url),
    log,
  });
  const app = new ShellApplication({
    mode,
    createBrowser: async (port) =>
      new Browser({
        binary: binary ?? '',
        profileDirectory: path.join(ownDirectory, 'browser'),
        temporaryDirectory: lock.temporaryDirectory,
        isHeadless: app.mode === 'headless',
        hasGpu: await options.canUseGpu?.(),
        port,
        getProxy: () => memory.read().proxy ?? { mode: 'system' },
        languages: options.systemLanguages?.(),
        sites: readSites(options.readAddressMap),
        className: id,
        hasDebuggingPort: environment.SHELL_TEST === '1',
      }),
    server,
    site,
    windows,
    ipc,
    lock,
    memory,
    addresses,
    desktop,
    guests,
    readAddressMap: options.readAddressMap,
    async openInPage(url, popupSize) {
      const text = translate(language(), 'shell.openAddress');
      const buttons = [
        translate(language(), 'shell.openButton'),
        translate(language(), 'common.cancel'),
      ];
      await tools.ask(tools.findDocument(), 'openAddress', {
        url,
        popupSize,
        question: { text, buttons },
      });
    },
    log,
  });

  const sessionBus = new BusConnection({ address: sessionBusAddress(environment), log });
  return {
    app,
    session: {
      async setProxy(proxy) {
        memory.saveProxy(proxy);
      },
      get sites() {
        return app.sites;
      },
    },
    windows,
    ipc,
    schemes,
    dialogs,
    notifications: desktop.notifications,
    clipboard: new PageClipboard({ tools, formats: desktop.clipboardFormats }),
    secrets: new SecretBox({
      openKeyring: () => openKeyringEntry(id),
      keyFile: path.join(ownDirectory, 'secrets.key'),
      isKeyringUnlocked: platform === 'linux' ? () => isKeyringUnlocked(sessionBus) : undefined,
      log,
    }),
    power: new PowerWatch({
      platform,
      id,
      sleep: new SleepWatch({
        systemBus: new BusConnection({ address: systemBusAddress(environment), log }),
        log,
      }),
      lock: new LockWatch({ platform, sessionBus, log }),
      log,
    }),
    screens: { all: () => app.screens(), pointer: () => app.pointer() },
    tray: desktop.tray,
    shortcuts: desktop.shortcuts,
    guests,
  };
}

function chooseMode(
  binary: string | undefined,
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): ShellMode {
  if (environment.SHELL_MODE === 'headless') return 'headless';
  return binary && nativeSystem(platform).hasDisplay(environment) ? 'window' : 'any-browser';
}

/** Returns nothing at the first start of all, because the services have not said yet where they are. */
function readSites(readAddressMap: ShellOptions['readAddressMap']): BrowserOptions['sites'] {
  try {
    const { sites, hosts } = readAddressMap?.() ?? {};
    if (!sites) return undefined;
    const ports = Object.fromEntries(sites.hosts.map((host) => [host, hosts?.[host] ?? 0]));
    return { ports, keyDigest: sites.keyDigest };
  } catch {
    return undefined;
  }
}
