import * as z from 'zod';
import { unwrapAdapterResponse } from '#main/auth/api/open-api.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { clientConfigPaths } from '#shared/client-config.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { INDUSTRY_EDITION_HOME_PATH, type IndustryHome } from '#shared/industry-editions/home.ts';
import {
  decodeIndustryEditionPreferences,
  encodeProfilePatch,
  type IndustryEditionPreferences,
  type PreferenceChange,
} from '#shared/industry-editions/preferences.ts';
import {
  type AccessSwitches,
  accessSwitchesSchema,
  identifierSchema,
  INDUSTRY_EDITION_CONFIGS_PATH,
  type IndustryEdition,
  type IndustryEditionConfig,
  industryEditionConfigSchema,
  isBuiltInIndustryEdition,
  isSwitchedOff,
  STANDARD_INDUSTRY_CODE,
  USER_PROFILE_PATH,
} from '#shared/industry-editions/records.ts';
import {
  resolveIndustryEditionSelection,
  type WorkbenchEntry,
} from '#shared/industry-editions/selection.ts';
import { isRecord } from '#shared/json.ts';
import { ACCOUNT_CONTEXT_PATH } from '#main/auth/account-service.ts';
import { type AccountRequest, IndustryEditionError } from './account-api.ts';
import type { EditionCatalog } from './edition-catalog.ts';
import { type ClientContext, EditionContext } from './edition-context.ts';
import { projectIndustryHome } from './industry-home.ts';

const industryCodeMaxLength = 64;
const industryConfigBatchSize = 20;
const maxConfigAnswerBytes = 64 * 1024;

const codesSchema = z.array(
  identifierSchema.check(z.refine((code) => Array.from(code).length <= industryCodeMaxLength)),
);
const accessFieldsSchema = z.array(
  z.strictObject({ industryCode: identifierSchema, accessField: identifierSchema }),
);

type PolicyResult =
  | { kind: 'ready'; policy: { deniedIndustryCodes: string[] } }
  | { kind: 'rejected' | 'unavailable' };

interface IndustryEditionClientDeps {
  request: AccountRequest;
  getWorkbenches?: () => WorkbenchEntry[];
  /** Returns the editions that the server lists, with the organisation's switches. */
  readAvailable: (refresh: boolean) => Promise<EditionCatalog & { switches: AccessSwitches }>;
}

/** Reads the industry editions of the account and stores its choice. Invalid arguments throw before any request. */
export class IndustryEditionClient {
  readonly #deps: IndustryEditionClientDeps;
  readonly #context = new EditionContext();
  readonly #configs = new Map<string, IndustryEditionConfig>();
  #keptCodes: string[] = [];

  constructor(deps: IndustryEditionClientDeps) {
    this.#deps = deps;
  }

  /** Says whom the requests are for. Those for an earlier identity or language end with `CANCELLED`. */
  setContext(context: ClientContext | undefined): void {
    const changed = this.#context.set(context);
    if (changed.includes('identity')) this.#keptCodes = [];
    if (changed.includes('locale')) this.#configs.clear();
  }

  async getIndustryEditionCatalog(
    caller?: AbortSignal,
    { refresh = false } = {},
  ): Promise<EditionCatalog> {
    const signal = this.#begin('identity', caller);
    const { editions, switches, status } = await this.#deps.readAvailable(refresh);
    signal.throwIfAborted();
    const isKept = ({ industryCode }: IndustryEdition): boolean =>
      !this.#isBuiltIn(industryCode) && !isSwitchedOff(switches, industryCode);
    const availableEditions = editions.filter(isKept);
    const codes = availableEditions.map(({ industryCode }) => industryCode);
    if (this.#keptCodes.some((code) => !codes.includes(code))) this.#configs.clear();
    this.#keptCodes = codes;
    const workbenches = this.#deps.getWorkbenches?.() ?? [];
    const { options } = resolveIndustryEditionSelection({ availableEditions, workbenches });
    return { editions: options, status };
  }

  /** Returns the configurations of the editions that have one. */
  async getIndustryEditionConfigs(
    { industryCodes }: { industryCodes: string[] },
    caller?: AbortSignal,
    { refresh = false } = {},
  ): Promise<IndustryEditionConfig[]> {
    const codes = [...new Set(codesSchema.parse(industryCodes))];
    const signal = this.#begin('locale', caller);
    const missing = codes.filter((code) => refresh || !this.#configs.has(code));
    while (missing.length > 0) {
      const batch = missing.splice(0, industryConfigBatchSize);
      const configs = await this.#fetchConfigs(batch, signal);
      signal.throwIfAborted();
      for (const config of configs) this.#configs.set(config.industryCode, config);
    }
    return codes.flatMap((code) => this.#configs.get(code) ?? []);
  }

  /** Returns what the new task screen of an edition suggests, or null if the edition has nothing of its own. */
  async getIndustryEditionHome(
    industryCode: string,
    caller?: AbortSignal,
  ): Promise<IndustryHome | null> {
    const signal = this.#begin('locale', caller);
    const { locale } = this.#context.require();
    const headers = locale ? { 'X-NuvikWork-Language': locale } : undefined;
    const query = { industry_code: identifierSchema.parse(industryCode) };
    return this.#send(
      'getIndustryEditionHome',
      { method: 'GET', path: INDUSTRY_EDITION_HOME_PATH, query, headers, signal },
      (body) => {
        const { data } = z.object({ data: z.unknown().optional() }).parse(body);
        return data ? projectIndustryHome(data) : null;
      },
    );
  }

  async getIndustryEditionPreferences(caller?: AbortSignal): Promise<IndustryEditionPreferences> {
    const signal = this.#begin('identity', caller);
    const request = { method: 'GET', path: ACCOUNT_CONTEXT_PATH, query: { include: 'profile' } };
    return this.#send('getIndustryEditionPreferences', { ...request, signal }, accountPreferences);
  }

  /** Throws `FORBIDDEN` for a denied built-in edition; its `stored` detail says whether the change was kept. */
  async updateIndustryEditionPreferences(
    change: PreferenceChange,
    caller?: AbortSignal,
  ): Promise<IndustryEditionPreferences> {
    const json = encodeProfilePatch(change);
    const signal = this.#begin('identity', caller);
    const target = change.preferredIndustryCode;
    const assertOpen = async (code: string, stored: boolean): Promise<void> => {
      if (!this.#isBuiltIn(code) || (await this.getIndustryEditionAccess(code, signal))) return;
      throw new IndustryEditionError('FORBIDDEN', { details: { stored } });
    };
    if (target) await assertOpen(target, false);
    const preferences = await this.#send(
      'updateIndustryEditionPreferences',
      { method: 'PATCH', path: USER_PROFILE_PATH, json, signal },
      (body) => decodeIndustryEditionPreferences(unwrapAdapterResponse(body)),
    );
    const effective = preferences.defaultIndustryCode;
    if (target && effective !== target) await assertOpen(effective, true);
    signal.throwIfAborted();
    return preferences;
  }

  async readOrganizationIndustryEditionPolicy(
    accessFields: z.infer<typeof accessFieldsSchema>,
    caller?: AbortSignal,
  ): Promise<PolicyResult> {
    const signal = this.#begin('identity', caller);
    const fields = accessFieldsSchema.parse(accessFields);
    try {
      const switches = fields.length > 0 ? await this.#readSwitches(signal) : {};
      const deniedIndustryCodes = fields
        .filter(({ accessField }) => switches[accessField] === false)
        .map(({ industryCode }) => industryCode);
      return { kind: 'ready', policy: { deniedIndustryCodes } };
    } catch (error) {
      if (hasErrorCode(error, 'UNAUTHENTICATED', 'FORBIDDEN')) return { kind: 'rejected' };
      if (hasErrorCode(error, 'UNAVAILABLE')) return { kind: 'unavailable' };
      throw error;
    }
  }

  /** Returns whether the identity may use an edition. Settings that cannot be reached deny no built-in one. */
  async getIndustryEditionAccess(code: string, caller?: AbortSignal): Promise<boolean> {
    const signal = this.#begin('identity', caller);
    if (!this.#isBuiltIn(identifierSchema.parse(code))) {
      const { status, editions } = await this.getIndustryEditionCatalog(signal, { refresh: true });
      return status !== 'unavailable' && editions.some(({ industryCode }) => industryCode === code);
    }
    if (code === STANDARD_INDUSTRY_CODE) return true;
    try {
      return !isSwitchedOff(await this.#readSwitches(signal), code);
    } catch (error) {
      if (hasErrorCode(error, 'UNAVAILABLE')) return true;
      throw error;
    }
  }

  #begin(level: 'identity' | 'locale', caller: AbortSignal | undefined): AbortSignal {
    this.#context.require();
    const signal = this.#context.signalOf(level, caller);
    signal.throwIfAborted();
    return signal;
  }

  #isBuiltIn(code: string): boolean {
    const workbenches = this.#deps.getWorkbenches?.() ?? [];
    const isKnown = workbenches.some(({ metadata }) => metadata.industryCode === code);
    return isBuiltInIndustryEdition(code, isKnown);
  }

  async #readSwitches(signal: AbortSignal): Promise<AccessSwitches> {
    if (this.#context.require().identity === 'personal') return {};
    return this.#send(
      'readOrganizationIndustryEditionPolicy',
      { method: 'GET', path: clientConfigPaths.enterpriseSettings, signal },
      (body) => z.object({ data: accessSwitchesSchema }).parse(body).data,
    );
  }

  #fetchConfigs(codes: string[], signal: AbortSignal): Promise<IndustryEditionConfig[]> {
    const { locale } = this.#context.require();
    const headers = locale ? { 'X-NuvikWork-Language': locale } : undefined;
    return this.#send(
      'getIndustryEditionConfigs',
      { method: 'POST', path: INDUSTRY_EDITION_CONFIGS_PATH, json: codes, headers, signal },
      (body) => {
        const { data } = z.object({ data: z.array(industryEditionConfigSchema) }).parse(body);
        if (Buffer.byteLength(JSON.stringify(body)) > maxConfigAnswerBytes) {
          throw new RangeError('The edition configurations are too large');
        }
        return data.filter(({ industryCode }) => codes.includes(industryCode));
      },
    );
  }

  /** Sends a request and decodes its answer. Every failure is an `IndustryEditionError` or the abort reason. */
  async #send<Result>(
    operation: string,
    request: ApiRequest & { signal: AbortSignal },
    decode: (body: unknown) => Result,
  ): Promise<Result> {
    const details = { operation };
    try {
      const { ok, status, data } = await this.#deps.request(request);
      request.signal.throwIfAborted();
      if (ok) return decode(data);
      const refusal = ({ 401: 'UNAUTHENTICATED', 403: 'FORBIDDEN' } as const)[status];
      throw new IndustryEditionError(refusal ?? 'UNAVAILABLE', { details: { operation, status } });
    } catch (cause) {
      request.signal.throwIfAborted();
      if (cause instanceof IndustryEditionError) throw cause;
      const code = hasErrorCode(cause, 'UNAUTHORIZED') ? 'UNAUTHENTICATED' : 'UNAVAILABLE';
      throw new IndustryEditionError(code, { details, cause });
    }
  }
}

/** Reads the preferences from an account context, which reports a failed block under `errors`. */
function accountPreferences(response: unknown): IndustryEditionPreferences {
  const { errors, profile } = unwrapAdapterResponse(response);
  const failure = isRecord(errors) ? errors.profile : undefined;
  if (!failure) return decodeIndustryEditionPreferences(profile);
  const code = isRecord(failure) ? failure.code : undefined;
  if (code === 'invalid-credential') throw new IndustryEditionError('UNAUTHENTICATED');
  throw new IndustryEditionError(code === 'forbidden' ? 'FORBIDDEN' : 'UNAVAILABLE');
}
