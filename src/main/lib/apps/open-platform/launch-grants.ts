import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Lease, Term } from '#main/lib/system/lease.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { OpenPlatformHttpError } from './http-client.ts';
import type { OpenPlatformSession } from './sessions.ts';

/** Null stands for an application that the platform has refused to launch. */
const receiptSchema = z
  .object({
    appId: z.string(),
    /** The installation that may launch. */
    installationId: z.string(),
    grantId: z.string(),
    /** In ISO 8601 format. */
    receivedAt: z.iso.datetime(),
    expiresAt: z.iso.datetime(),
  })
  .nullable();

type Receipt = z.infer<typeof receiptSchema>;

/** Keeps, for one account, which applications the open platform lets it launch. */
export class InstalledLaunchGrants {
  readonly #directory: string;
  readonly #session: Pick<OpenPlatformSession, 'launchPrincipal' | 'lease'>;
  /** Rises whenever a grant is forgotten. */
  clearCount = 0;

  constructor(directory: string, session: Pick<OpenPlatformSession, 'launchPrincipal' | 'lease'>) {
    this.#directory = directory;
    this.#session = session;
  }

  /** Returns undefined if nothing readable is stored. */
  async read(appId: string): Promise<Receipt | undefined> {
    try {
      return receiptSchema.safeParse(parseJson(await readFile(this.#fileOf(appId), 'utf8'))).data;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  async write(appId: string, receipt: Receipt): Promise<void> {
    await this.#session.lease.writeFile(this.#fileOf(appId), JSON.stringify(receipt));
  }

  /** A right that is withdrawn goes even if the account has left. */
  async clear(appId: string): Promise<void> {
    this.clearCount += 1;
    await rm(this.#fileOf(appId), { force: true });
  }

  #fileOf(appId: string): string {
    return path.join(
      this.#directory,
      `${sha256Hex(JSON.stringify([...this.#session.launchPrincipal, appId]))}.json`,
    );
  }
}

/** An installed application, by the platform's id. */
interface GrantedInstallation {
  readonly appId: string;
  readonly installationId: string;
}

/** The platform is asked again after this time, and a grant that it gave before serves if it does not answer. */
const renewAfterMs = 60 * 60_000;
/** Calls of an application must not wait for a platform that has just not answered. */
const askAgainAfterMs = 60_000;

/** Decides whether the account's authorizations let applications be installed and launched. */
export class AppAuthorizationAdmission {
  readonly #session: OpenPlatformSession;
  readonly grants: InstalledLaunchGrants;
  /** When the platform has last left a request for a new grant unanswered, by application. */
  readonly #unansweredAt = new Map<string, number>();

  constructor(session: OpenPlatformSession, grants: InstalledLaunchGrants) {
    this.#session = session;
    this.grants = grants;
  }

  /** Throws unless the user has granted the application everything that it asks for. */
  async assertCanInstall(appId: string, origin: string, lease: Lease): Promise<void> {
    if (origin !== this.#session.origin) throw new OpenPlatformHttpError('installation_changed');
    const reading = this.#session.client.read(appId, lease.signal);
    const { authorization_state: state } = await lease.wait(reading);
    if (state !== 'complete') throw new OpenPlatformHttpError('authorization_incomplete');
  }

  /**
   * Throws if the installation may not launch, or once one of the terms has ended. Returns what stores a new grant, if
   * there is one.
   */
  async authorizeInstallation(
    { appId, installationId }: GrantedInstallation,
    ...terms: readonly Term[]
  ): Promise<(() => Promise<void>) | undefined> {
    const lease = this.#session.lease.with(...terms);
    const { clearCount } = this.grants;
    const known = await lease.wait(this.grants.read(appId));
    const now = Date.now();
    const isValid =
      known?.appId === appId &&
      known.installationId === installationId &&
      Date.parse(known.expiresAt) > now;
    const age = isValid ? now - Date.parse(known.receivedAt) : Number.POSITIVE_INFINITY;
    if (age >= 0 && age < renewAfterMs) return undefined;
    const sinceUnanswered = now - (this.#unansweredAt.get(appId) ?? -Infinity);
    if (isValid && sinceUnanswered >= 0 && sinceUnanswered < askAgainAfterMs) return undefined;
    try {
      const request = this.#session.client.requestLaunchGrant(appId, lease.signal);
      const grant = await lease.wait(request);
      const { grant_id: grantId, expires_at: expiresAt } = grant;
      const receivedAt = new Date(now).toISOString();
      return async () => {
        // The user may have withdrawn the access in the meantime.
        if (this.grants.clearCount !== clearCount) return;
        await this.grants.write(appId, { appId, installationId, grantId, receivedAt, expiresAt });
      };
    } catch (error) {
      lease.assertCurrent();
      const isRefused = error instanceof OpenPlatformHttpError && isRefusal(error.status);
      if (isRefused) await this.grants.write(appId, null);
      else if (isValid) {
        this.#unansweredAt.set(appId, Date.now());
        return undefined;
      }
      throw error;
    }
  }
}

/** A platform that is out of order has decided nothing. */
export function isRefusal(status: number | undefined): boolean {
  return status !== undefined && status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}
