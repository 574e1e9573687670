import type { AccountSettings } from '../account/account-settings.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { meterResponse } from './token-meter.ts';
import { type UsageEntry, UsageLedger } from './usage-ledger.ts';

interface UsageServiceOptions {
  folder: string;
  accounts: Accounts;
  settings: AccountSettings;
}

const maxPageSize = 100;

/** Counts the tokens that pass the model gateway and reports them. It knows no prices. */
export class UsageService {
  readonly #options: UsageServiceOptions;
  readonly #ledger: UsageLedger;

  constructor(options: UsageServiceOptions) {
    this.#options = options;
    this.#ledger = new UsageLedger(options);
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    const list = ({ identity }: Access, call: Call) => this.#listHistory(identity, call);
    return [
      accounts.route('GET', '/api/v1/adapter/user/billings', list),
      accounts.route('GET', '/api/client/biz/v1/billings', list),
      accounts.route('GET', '/biz/user/v1/quota', () =>
        json({ next_used_reset_at: currentMonth().end }),
      ),
      accounts.route('GET', '/api/client/biz/v1/quota-cycle', () =>
        json({ next_reset_at: currentMonth().end }),
      ),
    ];
  }

  /** Counts the response to this request. Returns false if the identity's limit is used up. */
  admit({ identity }: Access, { headers, response }: Call): boolean {
    if (this.describeQuota(identity).is_exceeded) return false;
    const sessionId = headers['x-session-id']?.toString() ?? null;
    meterResponse(response, (counts) => {
      const at = new Date().toISOString();
      try {
        this.#ledger.add({ identity: identity.id, sessionId, at, ...counts });
      } catch (error) {
        console.error('Local services: failed to record the usage.', error);
      }
    });
    return true;
  }

  /** Returns the quota block of the account context. It has a quota only if somebody set a limit. */
  describeQuota({ id }: Identity) {
    const { start, end } = currentMonth();
    const counted = sum(this.#ledger.entriesOf(id).filter(({ at }) => at >= start));
    const used = counted.input_tokens + counted.output_tokens;
    const total = this.#options.settings.get(id).monthlyTokenLimit;
    return {
      unit: 'tokens',
      counted,
      period_start_at: start,
      period_end_at: end,
      is_exceeded: total !== undefined && used >= total,
      user_quota: total && {
        total,
        used,
        remaining: Math.max(0, total - used),
        percentage: Math.min(100, Math.round((used / total) * 100)),
      },
    };
  }

  /** Returns one item for each session and day, the most recently used first. */
  #listHistory({ id }: Identity, { url }: Call): Reply {
    const groups = new Map<string, UsageEntry[]>();
    for (const entry of this.#ledger.entriesOf(id).toReversed()) {
      const key = `${entry.at.slice(0, 10)}:${entry.sessionId ?? ''}`;
      const group = groups.get(key) ?? [];
      group.push(entry);
      groups.set(key, group);
    }
    const from = Math.max(0, Number(url.searchParams.get('cursor')) || 0);
    const to = from + Math.min(Number(url.searchParams.get('limit')) || maxPageSize, maxPageSize);
    const items = [...groups].slice(from, to).map(([key, entries]) => {
      const detail = sum(entries);
      return {
        id: key,
        session_id: entries[0]?.sessionId,
        created_at: entries[0]?.at,
        amount: String(detail.input_tokens + detail.output_tokens),
        unit: 'tokens',
        detail,
      };
    });
    return json({ data: { items, next_cursor: to < groups.size ? String(to) : null } });
  }
}

function sum(entries: readonly UsageEntry[]) {
  return {
    requests: entries.length,
    input_tokens: entries.reduce((total, entry) => total + entry.inputTokens, 0),
    output_tokens: entries.reduce((total, entry) => total + entry.outputTokens, 0),
  };
}

/** Returns the bounds of this calendar month in UTC. */
function currentMonth(): { start: string; end: string } {
  const now = new Date();
  const startOf = (offset: number): string =>
    new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + offset)).toISOString();
  return { start: startOf(0), end: startOf(1) };
}
