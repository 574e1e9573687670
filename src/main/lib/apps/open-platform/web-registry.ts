import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import {
  type OpenPlatformApp,
  openPlatformAppIdSchema,
  type WebAppRegistration,
} from '#shared/apps/open-platform.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';
import { OPEN_PLATFORM_DIRECTORY } from '../constants.ts';
import { OpenPlatformHttpError } from './http-client.ts';

const registrationSchema = z.object({
  appId: openPlatformAppIdSchema,
  /** The platform that the application comes from. */
  origin: z.string(),
  name: z.string(),
  iconUrl: z.string().optional(),
  url: z.string().refine(isPublicHttpsUrl),
  revision: z.uuid(),
});

type StoredEntry = Readonly<Record<string, unknown>>;

/** Requests that were made at the same time must not undo each other's changes. */
const changes = new KeyedMutex();

/** Keeps the web applications of one platform that the user has added. */
export class OpenPlatformWebRegistry {
  readonly #file: string;
  readonly #origin: string;
  readonly #lease: Lease;

  /** `root` holds everything about the applications of the identity. */
  constructor(root: string, origin: string, lease: Lease) {
    this.#file = path.join(root, OPEN_PLATFORM_DIRECTORY, 'web-apps.json');
    this.#origin = origin;
    this.#lease = lease;
  }

  async list(): Promise<WebAppRegistration[]> {
    const all = await this.#lease.wait(this.#read());
    return all
      .flatMap((entry) => registrationSchema.safeParse(entry).data ?? [])
      .filter(({ origin }) => origin === this.#origin)
      .map(({ origin: _origin, iconUrl, ...registration }) => ({
        ...registration,
        ...(iconUrl !== undefined && { iconUrl }),
      }));
  }

  /** Adds a web application, or replaces what is known about it. */
  async register({ app, launch }: OpenPlatformApp): Promise<void> {
    if (launch.mode !== 'web' || !isPublicHttpsUrl(launch.url)) {
      throw new OpenPlatformHttpError('invalid-metadata');
    }
    const { app_id: appId, name, icon_url: iconUrl } = app;
    const { url } = launch;
    const revision = randomUUID();
    const added = { appId, origin: this.#origin, name, ...(iconUrl && { iconUrl }), url, revision };
    await this.#change((all) => [...all.filter((one) => !this.#isSame(one, appId)), added]);
  }

  async remove(appId: string, revision: string): Promise<void> {
    await this.#change((all) => {
      const known = all.find((one) => this.#isSame(one, appId));
      if (known?.revision !== revision) throw new OpenPlatformHttpError('installation_changed');
      return all.filter((one) => one !== known);
    });
  }

  #isSame({ appId, origin }: StoredEntry, wanted: string): boolean {
    return appId === wanted && origin === this.#origin;
  }

  /** Returns also the entries that only another version can read, so that no change loses them. */
  async #read(): Promise<StoredEntry[]> {
    let text: string;
    try {
      text = await readFile(this.#file, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
    const entries = parseJson(text);
    return Array.isArray(entries) ? entries.filter(isRecord) : [];
  }

  #change(change: (all: StoredEntry[]) => StoredEntry[]): Promise<void> {
    return changes.run(this.#file, async () => {
      const changed = change(await this.#read());
      await this.#lease.writeFile(this.#file, JSON.stringify(changed));
    });
  }
}
