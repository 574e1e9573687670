import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RpcClient } from '../rpc/client.ts';

/** Says who is signed in and whether they may access their local data. */
export type AccountStatus = Awaited<ReturnType<RpcClient['auth']['status']['query']>>;

/** The identity under which an operation started. */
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
 * Tracks the identity whose data this page shows. Asynchronous work captures it first and checks it afterwards;
 * `createPageSession` does that for all of its calls.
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

  /** Returns the active scope. It survives a renewal of the sign-in, so screens keep their state. */
  get scope(): LocalIdentityScope | undefined {
    if (this.#reading.kind !== 'known') return undefined;
    const { scope, pausedScope } = this.#reading.account.localIdentity;
    return scope ?? pausedScope;
  }

  /** Returns a counter that increases with each change of identity. */
  get identityEpoch(): number {
    return this.#identityEpoch;
  }

  capture(): CapturedIdentity {
    return { scope: this.scope, identityEpoch: this.#identityEpoch };
  }

  isCurrent(captured: CapturedIdentity): boolean {
    return captured.identityEpoch === this.#identityEpoch;
  }

  /** Subscribes to identity changes in the main process and returns the disposal. */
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
