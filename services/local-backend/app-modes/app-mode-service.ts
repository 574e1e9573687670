import path from 'node:path';
import * as z from 'zod';
import { INDUSTRY_EDITION_HOME_PATH } from '#shared/industry-editions/home.ts';
import {
  accessSwitchesSchema,
  ENTERPRISE_INDUSTRY_ACCESS_MODULE_KEY,
  INDUSTRY_EDITION_CONFIGS_PATH,
  ORGANIZATION_INDUSTRY_SETTINGS_PATH,
  STANDARD_INDUSTRY_CODE,
  USER_PROFILE_ADAPTER_PATH,
  USER_PROFILE_PATH,
} from '#shared/industry-editions/records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ConfigurationService } from '../configuration/configuration-service.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';

const preferencesSchema = z.looseObject({
  mode: z
    .object({
      preferred: z.string().min(1).optional(),
      roles: z.record(z.string(), z.array(z.string())).optional(),
    })
    .optional(),
});

interface AppModeServiceDeps {
  folder: string;
  accounts: Accounts;
  configuration: ConfigurationService;
}

/** Keeps each identity's preferred edition and roles, and serves what the configuration says about editions. */
export class AppModeService {
  readonly #deps: AppModeServiceDeps;
  readonly #preferences: StateFile<Record<string, z.infer<typeof preferencesSchema>>>;

  constructor(deps: AppModeServiceDeps) {
    this.#deps = deps;
    this.#preferences = new StateFile({
      file: path.join(deps.folder, 'profile-preferences.json'),
      schema: z.record(z.string(), preferencesSchema),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#deps;
    const patch = ({ identity }: Access, call: Call) => this.#patchPreferences(identity, call);
    return [
      accounts.route('PATCH', USER_PROFILE_PATH, patch),
      accounts.route('PATCH', USER_PROFILE_ADAPTER_PATH, patch),
      accounts.route('GET', ORGANIZATION_INDUSTRY_SETTINGS_PATH, ({ identity }) =>
        this.#readSwitches(identity),
      ),
      accounts.route('POST', INDUSTRY_EDITION_CONFIGS_PATH, ({ identity }, call) =>
        this.#listConfigs(identity, call),
      ),
      accounts.route('GET', INDUSTRY_EDITION_HOME_PATH, ({ identity }, { url }) => {
        const { homes } = this.#deps.configuration.read('industry-editions', identity);
        const code = url.searchParams.get('industry_code') ?? '';
        return json({ data: isRecord(homes) && Object.hasOwn(homes, code) ? homes[code] : null });
      }),
    ];
  }

  /** Returns the profile block of the account context. */
  describeProfile({ id }: Identity): object {
    const preferences = this.#preferences.read()[id] ?? {};
    const preferred = preferences.mode?.preferred;
    const mode = preferred
      ? { effective: preferred, reason: 'user_preference' }
      : { effective: STANDARD_INDUSTRY_CODE, reason: 'default' };
    return { mode, tags: {}, preferences };
  }

  #patchPreferences(identity: Identity, { body }: Call): Reply {
    const { data } = z
      .object({ preferences: preferencesSchema })
      .safeParse(parseJson(body.toString()));
    if (!data) return json({ code: 'invalid_request' }, 400);
    const change = data.preferences;
    this.#preferences.update((all) => {
      const stored = all[identity.id];
      const roles = { ...stored?.mode?.roles, ...change.mode?.roles };
      const mode = { ...stored?.mode, ...change.mode, roles };
      return { ...all, [identity.id]: { ...stored, ...change, mode } };
    });
    return json({ code: 'ok', data: this.describeProfile(identity) });
  }

  #readSwitches(identity: Identity): Reply {
    if (!identity.organization) return json({ code: 'organization_required' }, 403);
    const settings = this.#deps.configuration.read('enterprise-settings', identity);
    const switches = settings[ENTERPRISE_INDUSTRY_ACCESS_MODULE_KEY] ?? {};
    return json({ data: accessSwitchesSchema.parse(switches) });
  }

  #listConfigs(identity: Identity, { body }: Call): Reply {
    const codes = z.array(z.string()).safeParse(parseJson(body.toString())).data;
    if (!codes) return json({ code: 'invalid_request' }, 400);
    const { configs } = this.#deps.configuration.read('industry-editions', identity);
    const data = (Array.isArray(configs) ? configs : [])
      .filter(isRecord)
      .filter(({ industryCode }) => codes.some((code) => code === industryCode));
    return json({ data });
  }
}
