import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RpcClient } from '../rpc/client.ts';

/** Who is signed in, and whether they may work with their local data. */
export type AccountStatus = Awaited<ReturnType<RpcClient['auth']['status']['query']>>;

/** For whom a piece of work began. */
export interface CapturedIdentity {
  readonly scope: LocalIdentityScope | undefined;
  readonly identityEpoch: number;
}

interface Deps {
  readStatus: () => Promise<AccountStatus>;
  onStatusChanged: (listener: (change: LocalIdentityChange) => void) => Dispose;
  log: CategoryLogger;
}

export type IdentityReading =
  | { kind: 'loading' }
  | { kind: 'failed'; error: unknown }
  | { kind: 'known'; account: AccountStatus };

/**
 * Whose data this page shows. Work that waits captures the identity first and asks afterwards whether it is
 * still current; `createPageSession` does so for everything that goes through it.
 */
export class PageIdentityScope {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #reading: IdentityReading = { kind: 'loading' };
  #lastRead = 0;
  #identityEpoch = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onChanged = this.#changed.on;

  readonly read = (): IdentityReading => this.#reading;

  /** Stays while the identity's sign-in is being renewed: its screens go on where they were. */
  get scope(): LocalIdentityScope | undefined {
    if (this.#reading.kind !== 'known') return undefined;
    const { scope, pausedScope } = this.#reading.account.localIdentity;
    return scope ?? pausedScope;
  }

  /** Another number for each identity that came and went. */
  get identityEpoch(): number {
    return this.#identityEpoch;
  }

  capture(): CapturedIdentity {
    return { scope: this.scope, identityEpoch: this.#identityEpoch };
  }

  isCurrent(captured: CapturedIdentity): boolean {
    return captured.identityEpoch === this.#identityEpoch;
  }

  /** Follows the main process until disposed. */
  start(): Dispose {
    void this.refresh();
    return this.#deps.onStatusChanged((change) => {
      if (change !== 'lease-renewed') void this.refresh();
    });
  }

  async refresh(): Promise<void> {
    const read = ++this.#lastRead;
    let reading: IdentityReading;
    try {
      reading = { kind: 'known', account: await this.#deps.readStatus() };
    } catch (error) {
      this.#deps.log.error('The identity cannot be read', { error: errorMessage(error) });
      reading = { kind: 'failed', error };
    }
    if (read === this.#lastRead) this.#accept(reading);
  }

  #accept(reading: IdentityReading): void {
    const before = this.scope;
    this.#reading = reading;
    const { scope } = this;
    const isSame = before && scope ? isSameIdentityScope(before, scope) : before === scope;
    if (!isSame) this.#identityEpoch += 1;
    this.#changed.emit();
  }
}
