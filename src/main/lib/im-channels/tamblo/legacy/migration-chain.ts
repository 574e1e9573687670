import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type CorpRobot,
  planLegacyTambloPairingRewrite,
  planLegacyTambloRewrite,
} from './rewrite-plans.ts';

type ConfigStatus = 'migrated' | 'skipped-no-brand' | 'skipped-no-open-config' | 'skipped-exists';

/** The data of an installation without identities. */
export interface LegacyTambloStore {
  /** Returns the brand of the signed-in organisation. */
  readBrandId(): string | undefined;
  readCorpConfig(): CorpRobot | undefined;
  hasOpenConfig(): boolean;
  /** Moves the settings of "tamblo" to "corp-tamblo" if the robot belongs to the brand. */
  moveOpenConfig(brandId: string): Promise<boolean>;
  readDoneBrandId(): string | undefined;
  saveDoneBrandId(brandId: string): void;
  listChats(): { chatId: string; robotCode?: string }[];
  /** Makes "corp-tamblo" the chats' platform. The rest of their channel data stays. */
  rewriteChats(chatIds: readonly string[]): void;
  listPairings(): { pairingId: string; robotId: string; bindingKey: string }[];
  readCorpOccupiedKeys(): ReadonlySet<string>;
  /** Applies both lists in one transaction. */
  changePairings(change: { rewrite: readonly string[]; delete: readonly string[] }): void;
}

/** Moves an organisation's robot from the open channel "tamblo" to "corp-tamblo". */
export class LegacyTambloMigration {
  readonly #store: LegacyTambloStore;
  readonly #log: CategoryLogger;
  #inFlight: Promise<void> | undefined;
  #ranSignedIn = false;

  constructor(store: LegacyTambloStore, log: CategoryLogger) {
    this.#store = store;
    this.#log = log;
  }

  /** Starts the migration unless it runs or has run for a signed-in organisation. Call it again after a sign-in. */
  ensureMigrationChain(): void {
    if (!this.#inFlight && !this.#ranSignedIn) void this.runMigrationChain();
  }

  /** Never rejects. */
  runMigrationChain(): Promise<void> {
    const chain = this.#run().finally(() => {
      if (this.#inFlight === chain) this.#inFlight = undefined;
    });
    this.#inFlight = chain;
    return chain;
  }

  async #run(): Promise<void> {
    try {
      if ((await this.#migrateConfig()) !== 'skipped-no-brand') this.#ranSignedIn = true;
      this.#rewriteChats();
      this.#rewritePairings();
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#log.error('corp-tamblo startup migration/rewrite threw unexpectedly', data);
    }
  }

  async #migrateConfig(): Promise<ConfigStatus> {
    const brandId = this.#store.readBrandId();
    if (!brandId) return 'skipped-no-brand';
    if (this.#store.readCorpConfig()) return 'skipped-exists';
    if (!this.#store.hasOpenConfig()) return 'skipped-no-open-config';
    return (await this.#store.moveOpenConfig(brandId)) ? 'migrated' : 'skipped-no-open-config';
  }

  #rewriteChats(): void {
    const brandId = this.#store.readBrandId();
    const { status, rewriteChatIds, counts } = planLegacyTambloRewrite({
      brandId,
      corpConfig: this.#store.readCorpConfig(),
      doneBrandId: this.#store.readDoneBrandId(),
      openConfigExists: this.#store.hasOpenConfig(),
      sessions: this.#store.listChats(),
    });
    if (status !== 'planned' || !brandId) return;
    this.#store.rewriteChats(rewriteChatIds);
    this.#store.saveDoneBrandId(brandId);
    this.#log.info('Moved the chats of the organisation robot to corp-tamblo', counts);
  }

  #rewritePairings(): void {
    const plan = planLegacyTambloPairingRewrite({
      brandHit: this.#store.readBrandId() !== undefined,
      corpClientId: this.#store.readCorpConfig()?.clientId,
      rows: this.#store.listPairings(),
      corpOccupiedKeys: this.#store.readCorpOccupiedKeys(),
    });
    const { rewritePairingIds, deletePairingIds } = plan;
    if (rewritePairingIds.length + deletePairingIds.length === 0) return;
    this.#store.changePairings({ rewrite: rewritePairingIds, delete: deletePairingIds });
  }
}
