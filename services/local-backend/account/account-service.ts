import { randomUUID } from 'node:crypto';
import type { AppModeService } from '../app-modes/app-mode-service.ts';
import { json, type Reply, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { UsageService } from '../usage/usage-service.ts';
import type { AccountSettings } from './account-settings.ts';

interface AccountServiceDeps {
  accounts: Accounts;
  settings: AccountSettings;
  usage: UsageService;
  appModes: AppModeService;
}

const adapter = '/api/v1/adapter';

/** Serves the account's plan, seat and context. Nothing is sold here, so there are no wallets or token plans. */
export class AccountService {
  readonly #deps: AccountServiceDeps;

  constructor(deps: AccountServiceDeps) {
    this.#deps = deps;
  }

  get routes(): Route[] {
    const { accounts, settings } = this.#deps;
    const read = (path: string, describe: (identity: Identity) => object): Route =>
      accounts.route('GET', path, ({ identity }) => json(describe(identity)));
    const readAdapter = (path: string, describe: (identity: Identity) => object): Route =>
      read(`${adapter}/user/${path}`, (identity) => ({ data: describe(identity) }));
    return [
      readAdapter('account-context', (identity) => this.#describeContext(identity)),
      read('/user/account-context', (identity) => ({ data: this.#describeContext(identity) })),
      readAdapter('wallets', () => ({})),
      readAdapter('sorvel-account-binding', ({ id }) => {
        const isLinked = settings.get(id).hasCloudAccount;
        return { is_bind: isLinked, status: isLinked ? 'authenticated' : null };
      }),
      readAdapter('token-plan', () => ({
        binding: { bound: false },
        availability: { state: 'unsupported' },
        balance: { state: 'unavailable' },
      })),
      read('/api/v3/user/status', () => ({ feature_switches: { allow_byok: 1 } })),
      read('/biz/user/v1/access-status', ({ id, organization }) => ({
        access: settings.get(id).hasSeat ? 'allowed' : 'denied',
        org_id: organization?.id ?? null,
        team_id: organization?.teamId ?? null,
      })),
      accounts.route('POST', `${adapter}/biz/seat-requests`, ({ identity }) =>
        this.#requestSeat(identity),
      ),
    ];
  }

  #describeContext(identity: Identity): object {
    const { id, userId, organization } = identity;
    const variables = Object.entries(this.#deps.settings.get(id).environmentVariables);
    return {
      user: { id: userId, type: organization ? 'enterprise' : 'personal' },
      plan: {
        tier: 'local',
        names: { en: 'Local', zh: '本地', 'zh-TW': '本機' },
        is_personal_version: !organization,
        is_highest_tier: true,
      },
      profile: this.#deps.appModes.describeProfile(identity),
      page: { custom_hostname: false, access_code: false, page_database_enabled: false },
      quota: this.#deps.usage.describeQuota(identity),
      environment_variables: organization && {
        custom_variables: variables.map(([key, value]) => ({ key, value })),
      },
    };
  }

  /** A member has one request, so that asking again changes nothing. */
  #requestSeat({ id, userId, organization }: Identity): Reply {
    if (!organization) return json({ code: 'NOT_AN_ORGANIZATION' }, 400);
    const { settings } = this.#deps;
    const { hasSeat, seatRequest: earlier } = settings.get(id);
    const seatRequest = earlier ?? { id: randomUUID(), requestedAt: new Date().toISOString() };
    settings.update(id, { seatRequest });
    const data = {
      id: seatRequest.id,
      org_id: organization.id,
      team_id: organization.teamId,
      user_id: userId,
      status: hasSeat ? 'approved' : 'pending',
      requested_at: seatRequest.requestedAt,
    };
    return json({ data });
  }
}
