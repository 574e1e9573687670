import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import {
  deleteSetting,
  getSetting,
  setSetting,
  updateSetting,
} from '#main/lib/data/settings/settings.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const recordSchema = z.object({
  domain: z.string().min(1),
  email: z.string().optional(),
  lastUsedAt: z.number().catch(0),
});

/** A domain at which somebody has signed in to the premium edition. */
type PremiumLoginRecord = z.infer<typeof recordSchema>;

const maxRecords = 10;

const historySetting = defineSetting({
  key: 'premiumLoginHistory',
  schema: z.array(recordSchema),
  default: [],
  scope: 'device',
});

const legacySetting = (key: string) =>
  defineSetting<unknown>({ key, schema: z.unknown(), default: undefined, scope: 'device' });

/** Earlier releases kept two lists, each under one of several keys. Endpoints have no e-mail address. */
const legacyAccounts = ['premiumLoginAccounts', 'premiumAccounts'].map(legacySetting);
const legacyEndpoints = ['premiumLoginEndpoints', 'premiumEndpoints'].map(legacySetting);

/** Returns the history, newest first. */
export function readPremiumLoginHistory(log: CategoryLogger): PremiumLoginRecord[] {
  const history = getSetting(historySetting);
  return history.length > 0 ? history : migrateLegacyRecords(log);
}

export function recordPremiumLogin(login: { domain: string; email?: string }): void {
  const record = { ...login, lastUsedAt: Date.now() };
  updateSetting(historySetting, (history) => mergeLegacyRecords([record], history));
}

/** Returns one record for each domain, newest first. An e-mail address of `first` wins. */
export function mergeLegacyRecords(
  first: readonly PremiumLoginRecord[],
  second: readonly PremiumLoginRecord[],
  limit = maxRecords,
): PremiumLoginRecord[] {
  const byDomain = new Map<string, PremiumLoginRecord>();
  for (const record of [...first, ...second]) {
    const { domain } = record;
    const kept = byDomain.get(domain);
    const lastUsedAt = Math.max(kept?.lastUsedAt ?? 0, record.lastUsedAt);
    byDomain.set(domain, kept ? { domain, email: kept.email || record.email, lastUsedAt } : record);
  }
  return [...byDomain.values()].sort((a, b) => b.lastUsedAt - a.lastUsedAt).slice(0, limit);
}

function migrateLegacyRecords(log: CategoryLogger): PremiumLoginRecord[] {
  const accounts = readLegacyList(legacyAccounts);
  const endpoints = readLegacyList(legacyEndpoints);
  if (!accounts && !endpoints) return [];
  const history = mergeLegacyRecords(accounts ?? [], endpoints ?? []);
  setSetting(historySetting, history);
  for (const setting of [...legacyAccounts, ...legacyEndpoints]) {
    if (getSetting(setting) !== undefined) deleteSetting(setting);
  }
  log.info('Premium login history migrated from legacy keys', { count: history.length });
  return history;
}

/** Throws if a read fails, because the keys are deleted afterwards. */
function readLegacyList(settings: typeof legacyAccounts): PremiumLoginRecord[] | undefined {
  const values = settings.map((setting) => getSetting(setting, { throwOnError: true }));
  const list: unknown[] | undefined = values.find((value) => Array.isArray(value));
  return list?.flatMap((record) => recordSchema.safeParse(record).data ?? []);
}
