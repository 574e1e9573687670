import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import {
  browserEnvironment,
  callingFeatures,
  languageFlags,
  offlineFlags,
} from '../browser/flags.ts';
import { type BrowserEvent, BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import { stopConnectingAhead } from '../browser/preferences.ts';
import { untilProfileIsFree } from '../browser/profile-lock.ts';
import { GuestTarget } from './target.ts';

export interface GuestBrowserOptions {
  binary: string;
  profileDirectory: string;
  temporaryDirectory: string;
  /** The port of the proxy that carries all traffic. */
  proxyPort: number;
  /** The device pixels per CSS pixel of the screen that shows the guests. */
  scale: number;
  language: string;
  /** See `BrowserOptions`. */
  languages?: string[];
  /** The digest of the key with which the hosted websites prove themselves in development. */
  siteKeyDigest?: string;
}

export interface GuestPopup {
  target: GuestTarget;
  openerId: string;
  /** The address that the opener asked for. */
  url: string;
}

interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; type: string; url: string; openerId?: string };
}

/** The browser process of one storage partition. It ends with this process, because its pipe breaks. */
export class GuestBrowser {
  readonly pipe: BrowserPipe;
  readonly #targets = new Map<string, GuestTarget>();
  readonly #awaited = new Map<string, (target: GuestTarget) => void>();
  readonly #popups = new Emitter<GuestPopup>();
  readonly #ended: Promise<unknown>;
  readonly #kill: () => void;
  #userAgent: object | undefined;

  readonly onPopup = this.#popups.on;

  static async start(options: GuestBrowserOptions): Promise<GuestBrowser> {
    mkdirSync(options.profileDirectory, { recursive: true, mode: 0o700 });
    await untilProfileIsFree(options.profileDirectory);
    stopConnectingAhead(options.profileDirectory);
    const browser = new GuestBrowser(options);
    try {
      await browser.#prepare();
      return browser;
    } catch (cause) {
      browser.#kill();
      await browser.#ended;
      throw new CodedError('GUESTS_UNAVAILABLE', { details: { kind: 'shell' }, cause });
    }
  }

  private constructor(options: GuestBrowserOptions) {
    const child = spawn(options.binary, guestFlags(options), {
      env: browserEnvironment(options),
      // A separate process group keeps Ctrl+C from reaching the browser, so that we can close it gracefully.
      detached: true,
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    this.#ended = new Promise((resolve) => child.once('exit', resolve).once('error', resolve));
    // Its other processes would go on writing to the profile for a while.
    this.#kill = () => killProcessTree(child.pid);
    this.pipe = new BrowserPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
    this.pipe.onEvent((event) => this.#receive(event));
  }

  /** Opens a page that waits for `Runtime.runIfWaitingForDebugger`. */
  async openTarget(): Promise<GuestTarget> {
    const { targetId } = await this.pipe.send<{ targetId: string }>('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
    });
    const target = Array.from(this.#targets.values()).find((open) => open.targetId === targetId);
    return target ?? new Promise((resolve) => this.#awaited.set(targetId, resolve));
  }

  /** Makes the page report an ordinary browser, because many sites turn a headless one away. */
  async setUserAgent(target: GuestTarget): Promise<void> {
    if (this.#userAgent) await target.send('Emulation.setUserAgentOverride', this.#userAgent);
  }

  /** The page of a minimised window learns that it is hidden. */
  async setWindowState(target: GuestTarget, windowState: 'normal' | 'minimized'): Promise<void> {
    const { targetId } = target;
    const { windowId } = await this.pipe.send<{ windowId: number }>('Browser.getWindowForTarget', {
      targetId,
    });
    await this.pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }

  /** Ends the browser gracefully, because killing it loses recent cookies and storage. */
  async close(): Promise<void> {
    void this.pipe.send('Browser.close').catch(ignoreGone);
    await withDeadline(5000, () => this.#ended).catch(this.#kill);
    await this.#ended;
  }

  async #prepare(): Promise<void> {
    const [version] = await Promise.all([
      this.pipe.send<{ userAgent: string }>('Browser.getVersion'),
      this.pipe.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }, { exclude: true }],
      }),
    ]);
    this.#userAgent = { userAgent: version.userAgent.replace('HeadlessChrome', 'Chrome') };
  }

  #receive({ method, params, sessionId = '' }: BrowserEvent): void {
    if (method === 'Target.attachedToTarget') this.#attach(params as Attached, sessionId);
    this.#targets.get(sessionId)?.receive(method, params);
    if (method !== 'Target.detachedFromTarget') return;
    const gone = (params as { sessionId: string }).sessionId;
    this.#targets.get(gone)?.receive('detached', {});
    this.#targets.delete(gone);
  }

  #attach({ sessionId, targetInfo }: Attached, parentSession: string): void {
    const { targetId, type, url, openerId } = targetInfo;
    const target = new GuestTarget(this.pipe, { targetId, sessionId });
    this.#targets.set(sessionId, target);
    if (parentSession) {
      this.#targets.get(parentSession)?.receive('frameAttached', { target, type });
      return;
    }
    if (openerId) this.#popups.emit({ target, openerId, url });
    this.#awaited.get(targetId)?.(target);
    this.#awaited.delete(targetId);
  }
}

const disabledFeatures = [
  // A page that comes back from the cache would not report its title and its load.
  'BackForwardCache',
  // These pages belong to an address bar that nobody sees, and keep the processor busy.
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'WebUIOmniboxPopup',
  'MediaRouter',
  ...callingFeatures,
];

function guestFlags(options: GuestBrowserOptions): string[] {
  const flags = [
    `--user-data-dir=${options.profileDirectory}`,
    '--headless=new',
    '--no-startup-window',
    // A page that is shown larger than its window is painted without end.
    '--screen-info={3840x2400}',
    '--window-size=3840,2400',
    '--remote-debugging-pipe',
    `--proxy-server=http://127.0.0.1:${options.proxyPort}`,
    // By default the browser would reach this machine without the proxy.
    '--proxy-bypass-list=<-loopback>',
    // Calls must not find a way around the proxy either.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--disable-quic',
    `--force-device-scale-factor=${options.scale}`,
    `--lang=${options.language}`,
    ...languageFlags(options.languages),
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-extensions',
    ...offlineFlags,
    `--disable-features=${disabledFeatures.join()}`,
    // On Linux, the system keyring protects the cookies of the user's sites. Without one, a fixed key does.
    '--password-store=gnome-libsecret',
    '--disable-gpu',
  ];
  if (options.siteKeyDigest) {
    flags.push(`--ignore-certificate-errors-spki-list=${options.siteKeyDigest}`);
  }
  // The browser refuses to start as root with its sandbox.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  return flags;
}
