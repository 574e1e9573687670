import { ACCOUNT_CONTEXT_PATH } from '#main/auth/account-service.ts';
import { CodedError } from '#shared/errors.ts';
import {
  ECOMMERCE_INTRO_PREFERENCE_KEY,
  ECOMMERCE_USER_TAG_GROUP,
} from '#shared/industry-editions/preferences.ts';
import { STANDARD_INDUSTRY_CODE, USER_PROFILE_PATH } from '#shared/industry-editions/records.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import { mergeRuntime } from '#shared/profile/merge.ts';
import type { AppModeRemoteProfile } from '../profile-override/app-mode-ports.ts';
import type { AccountRequest, AccountResponse } from './account-api.ts';

type Fields = Record<string, unknown>;

interface AppModeRemoteDeps {
  request: AccountRequest;
  getEdition: () => AppEdition | undefined;
  /** Replaces the server in development builds. It is the value of the e-commerce user tag. */
  mockScenario?: string;
  log: CategoryLogger;
}

/** Reads and changes the app-mode profile that the account service keeps. Both operations throw on failure. */
export class AppModeRemote {
  readonly #deps: AppModeRemoteDeps;
  #mockPreferences: Fields = {};

  constructor(deps: AppModeRemoteDeps) {
    this.#deps = deps;
  }

  async fetchProfile(): Promise<AppModeRemoteProfile> {
    const { request, getEdition, mockScenario } = this.#deps;
    const isPersonal = getEdition()?.tier === 'personal';
    if (mockScenario) return normalizeAppModeRemoteProfile(this.#mock('fetch'), isPersonal);
    const label = 'account-context profile';
    const query = { include: 'profile' };
    const response = await request({ method: 'GET', path: ACCOUNT_CONTEXT_PATH, query });
    const { profile } = fieldsOf(unwrapAppModeRemoteResponse(response, label));
    if (!isRecord(profile)) throw remoteFailure(`${label} failed: response has no profile block`);
    return normalizeAppModeRemoteProfile(profile, isPersonal);
  }

  async patchPreferences(wanted: Fields): Promise<AppModeRemoteProfile> {
    const { request, getEdition, mockScenario } = this.#deps;
    const edition = getEdition();
    const isPersonal = edition?.tier === 'personal';
    const preferences = appModePatchPreferencesForCurrentIdentity(wanted, edition);
    if (mockScenario) {
      return normalizeAppModeRemoteProfile(this.#mock('patch', preferences), isPersonal);
    }
    const json = { preferences };
    const response = await request({ method: 'PATCH', path: USER_PROFILE_PATH, json });
    const profile = unwrapAppModeRemoteResponse(response, 'update profile preferences');
    return normalizeAppModeRemoteProfile(profile, isPersonal);
  }

  #mock(operation: 'fetch' | 'patch', preferences?: Fields): Fields {
    const { mockScenario: scenario, log } = this.#deps;
    log.warn('App mode remote is mocked (dev only)', { scenario, operation, preferences });
    this.#mockPreferences = mergeRuntime(this.#mockPreferences, preferences);
    const tags = { [ECOMMERCE_USER_TAG_GROUP]: scenario };
    return buildMockProfile({ tags, preferences: this.#mockPreferences });
  }
}

/** Returns the preferences that an identity may patch. Members of a standard organisation can only choose a mode. */
export function appModePatchPreferencesForCurrentIdentity(
  preferences: Fields,
  edition: AppEdition | undefined,
): Fields {
  if (edition?.tier !== 'enterpriseStandard' || edition.deployment !== 'saas') return preferences;
  const preferred = firstText(fieldsOf(preferences.mode).preferred);
  if (!preferred) throw new CodedError('ENTERPRISE_APP_MODE_PREFERENCE_UNSUPPORTED');
  return { mode: { preferred } };
}

/** Returns the payload of a response. Throws if the transport or the envelope reports a failure. */
export function unwrapAppModeRemoteResponse(response: AccountResponse, label: string): unknown {
  const body = fieldsOf(response.data);
  if (response.ok && (body.code ?? 'ok') === 'ok') return body.data;
  const code = [body.code, body.errorCode].find(isScalar) ?? '-';
  const message = firstText(body.msg, body.errorMessage, body.message);
  const requestId = firstText(body.requestId, body.request_id, body.traceId, body.trace_id);
  const parts = [
    `${label} failed (HTTP ${response.status}, code ${code})`,
    message && `: ${message}`,
    requestId && ` [requestId ${requestId}]`,
  ];
  throw remoteFailure(parts.join(''));
}

export function normalizeAppModeRemoteProfile(
  profile: unknown,
  personal = true,
): AppModeRemoteProfile {
  const fields = fieldsOf(profile);
  const preferences = { ...fieldsOf(fields.preferences) };
  const tags: Record<string, string> = {};
  for (const [group, tag] of Object.entries(fieldsOf(fields.tags))) {
    if (typeof tag === 'string' && tag) tags[group] = tag;
  }
  if (!personal) {
    delete tags[ECOMMERCE_USER_TAG_GROUP];
    delete preferences[ECOMMERCE_INTRO_PREFERENCE_KEY];
  }
  const effectiveModeId = firstText(fieldsOf(fields.mode).effective) ?? null;
  return { effectiveModeId, context: { tags, preferences } };
}

function buildMockProfile({ tags, preferences }: { tags: Fields; preferences: Fields }): Fields {
  const preferred = firstText(fieldsOf(preferences.mode).preferred);
  const byTag =
    tags[ECOMMERCE_USER_TAG_GROUP] === 'confirmed'
      ? { effective: 'ecommerce', reason: 'ecommerce_tag' }
      : { effective: STANDARD_INDUSTRY_CODE, reason: 'default' };
  const mode = preferred ? { effective: preferred, reason: 'user_preference' } : byTag;
  return { mode, tags: { ...tags }, preferences: { ...preferences } };
}

function remoteFailure(message: string): CodedError {
  return new CodedError('APP_MODE_REMOTE_FAILED', { message });
}

function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value !== '');
}

function isScalar(value: unknown): value is string | number {
  return typeof value === 'string' || typeof value === 'number';
}
