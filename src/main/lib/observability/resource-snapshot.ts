import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';

type ResourceRecord = object;

interface OomResourceSnapshot {
  /** What has shown that memory is running short. */
  trigger: string;
  sampleLimit: number;
  providers: Record<string, ResourceRecord | { error: string }>;
  suspectedChains: string[];
}

const sampleLimit = 20;
const mebibyte = 1024 * 1024;
const hourMs = 60 * 60 * 1000;

/** A number that is unusually high, and what usually makes it so. */
const suspicions: readonly { provider: string; field: string; above: number; chain: string }[] = [
  {
    provider: 'process',
    field: 'external',
    above: 512 * mebibyte,
    chain: 'file-contents-in-memory',
  },
  { provider: 'sessions', field: 'oldestRunningAgeMs', above: 2 * hourMs, chain: 'endless-turn' },
  { provider: 'sessions', field: 'queuedMessageCount', above: 200, chain: 'message-queue-grows' },
  {
    provider: 'engines',
    field: 'activeRuntimeCount',
    above: 8,
    chain: 'engine-sessions-stay-open',
  },
  { provider: 'engines', field: 'failedCleanupCount', above: 0, chain: 'engine-cleanup-fails' },
  {
    provider: 'channelReplies',
    field: 'textAccTotalLength',
    above: 20 * mebibyte,
    chain: 'channel-replies-pile-up',
  },
];

const providers = new Map<string, () => ResourceRecord>();

/** Returns how many examples a diagnostic record lists of each kind of resource. */
export const getOomResourceSampleLimit = (): number => sampleLimit;

/** Lets an area tell what it holds in memory, as counts, until disposed. */
export function registerResourceProvider(name: string, collect: () => ResourceRecord): Dispose {
  providers.set(name, collect);
  return () => {
    if (providers.get(name) === collect) providers.delete(name);
  };
}

/** Collects what every area holds in memory, and what may be the cause of a shortage. */
export function collectOomResourceSnapshot(trigger: string): OomResourceSnapshot {
  const records: OomResourceSnapshot['providers'] = {};
  for (const [name, collect] of providers) {
    try {
      records[name] = collect();
    } catch (error) {
      records[name] = { error: errorMessage(error) };
    }
  }
  const suspectedChains = suspicions
    .filter(({ provider, field, above }) => {
      const value: unknown = new Map(Object.entries(records[provider] ?? {})).get(field);
      return typeof value === 'number' && value > above;
    })
    .map(({ chain }) => chain);
  return { trigger, sampleLimit, providers: records, suspectedChains };
}
