import { type BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import type { GuestPermission } from './api.ts';

type Send = (method: string, params: object) => Promise<void>;
type Decide = (origin: string, kind: GuestPermission) => boolean;

const decidable: GuestPermission[] = [
  'camera',
  'clipboard-read',
  'geolocation',
  'microphone',
  'midi',
  'notifications',
];

/** The browser would ask the user about these, in a window that nobody sees. */
const neverGranted = [
  'display-capture',
  'idle-detection',
  'local-fonts',
  'local-network',
  'loopback-network',
  'nfc',
  'persistent-storage',
  'window-management',
];

/** Tells the browser the policy for each site before its first document loads, because it never asks. */
export class GuestPermissions {
  readonly #send: Send;
  readonly #prepared = new Map<string, { decisions: string; done: Promise<unknown> }>();
  #decide: Decide | undefined;

  constructor(send: Send) {
    this.#send = send;
  }

  set decide(decide: Decide) {
    this.#decide = decide;
    this.#prepared.clear();
  }

  async deny(pipe: BrowserPipe): Promise<void> {
    this.#prepared.clear();
    const names = [...decidable, ...neverGranted];
    await Promise.all(names.map((name) => set(pipe.send.bind(pipe), name, 'denied')));
  }

  async prepare(url: string): Promise<void> {
    const origin = URL.parse(url)?.origin;
    const decide = this.#decide;
    if (!origin || !decide) return;
    const settings = decidable.map((kind) => (decide(origin, kind) ? 'granted' : 'denied'));
    const decisions = settings.join();
    let prepared = this.#prepared.get(origin);
    if (prepared?.decisions !== decisions) {
      const sent = decidable.map((kind, index) => set(this.#send, kind, settings[index]!, origin));
      prepared = { decisions, done: Promise.all(sent) };
      this.#prepared.set(origin, prepared);
    }
    await prepared.done;
  }
}

async function set(
  send: (method: string, params: object) => Promise<unknown>,
  name: string,
  setting: 'granted' | 'denied',
  origin?: string,
): Promise<void> {
  // An older browser refuses the names that it does not know.
  await send('Browser.setPermission', { permission: { name }, setting, origin }).catch(ignoreGone);
}
