import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { StartupScreenHandle } from '#shared/promotion/records.ts';
import {
  promotionBenefitSchema,
  promotionEligibilitySchema,
} from '#shared/promotion/service-api.ts';

const sourceSchema = z.object({ environment: z.string(), origin: z.string(), userId: z.string() });

const recordSchema = z.object({
  source: sourceSchema.optional(),
  startupScreen: z
    .object({
      id: z.string(),
      token: z.string(),
      started: z.literal(true),
      completed: z.literal(true).optional(),
      /** Set if the user has closed the screen. It is not resumed then. */
      dismissed: z.literal(true).optional(),
    })
    .optional(),
  eligibility: z.object({ value: promotionEligibilitySchema }).optional(),
  claim: z.object({ value: promotionBenefitSchema }).optional(),
  grant: z.object({ value: z.object({ granted: z.boolean() }) }).optional(),
});

type PromotionRecord = z.infer<typeof recordSchema>;

/** The signed-in user of one deployment and service. */
export interface PromotionOwner {
  source: z.infer<typeof sourceSchema>;
}

export function promotionRecordKey(digest: string): string {
  return `internal:desktop-promotion:${digest}`;
}

/** Keeps how far one user has come in one campaign. */
export class DesktopPromotionRepository {
  readonly #key: string;
  readonly #assertCurrent: () => void;
  readonly #owner: PromotionOwner;

  constructor(key: string, assertCurrent: () => void, owner: PromotionOwner) {
    this.#key = key;
    this.#assertCurrent = assertCurrent;
    this.#owner = owner;
  }

  /** Throws if the stored record belongs to another user or service. */
  read(): PromotionRecord {
    this.#assertCurrent();
    const stored = readStoredSetting(this.#key);
    if (stored === undefined) return {};
    const record = recordSchema.parse(stored);
    const { source } = this.#owner;
    const isOwn =
      record.source?.environment === source.environment &&
      record.source.origin === source.origin &&
      record.source.userId === source.userId;
    if (!isOwn) throw new Error('Promotion stored source is not verified');
    return record;
  }

  /** Changes the given fields. One that is undefined is removed. */
  save(patch: Omit<PromotionRecord, 'source'>): void {
    const record = { ...this.read(), ...patch, source: this.#owner.source };
    this.#assertCurrent();
    writeStoredSetting(this.#key, record);
  }
}

/** Begins the screen that introduces a campaign, once for each user. */
export class DesktopPromotionStartupScreenWorkflow {
  readonly #repository: Pick<DesktopPromotionRepository, 'read' | 'save'>;

  constructor(repository: Pick<DesktopPromotionRepository, 'read' | 'save'>) {
    this.#repository = repository;
  }

  getStarted(id: string): StartupScreenHandle | undefined {
    const { startupScreen } = this.#repository.read();
    return startupScreen?.id === id ? { id, token: startupScreen.token } : undefined;
  }

  /** Returns undefined if the screen has been begun before. */
  begin(id: string): StartupScreenHandle | undefined {
    if (this.getStarted(id)) return undefined;
    const handle = { id, token: randomUUID() };
    this.#repository.save({ startupScreen: { ...handle, started: true } });
    return handle;
  }

  async prepare(
    id: string,
    { prepareStartup }: { prepareStartup: () => Promise<boolean> },
  ): Promise<{ shouldSwitch: boolean; screen?: StartupScreenHandle }> {
    const screen = this.begin(id);
    const shouldSwitch = await prepareStartup();
    return { shouldSwitch, ...(screen && { screen }) };
  }

  /** Returns false if the screen has been completed, or replaced by another one. */
  settle(token: string, outcome: string): boolean {
    const { startupScreen } = this.#repository.read();
    if (!startupScreen || startupScreen.token !== token || startupScreen.completed) return false;
    const { id, started } = startupScreen;
    const end =
      outcome === 'complete' ? { completed: true as const } : { dismissed: true as const };
    this.#repository.save({ startupScreen: { id, token, started, ...end } });
    return true;
  }
}
