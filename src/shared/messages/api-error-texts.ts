import type { apiErrorTexts } from '#shared/locale/texts/api-errors.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import {
  CREDIT_EXHAUSTION_ERROR_CODE,
  ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY,
  PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY,
  REQUEST_RATE_LIMIT_ERROR_CODE,
  REQUEST_RATE_LIMIT_ERROR_KEY,
  SDK_REQUEST_ERROR_CODE,
  SDK_USAGE_LIMIT_EXCEEDED_ERROR_CODE,
  SERVICE_UNAVAILABLE_ERROR_KEY,
  UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY,
} from './agent-error-codes.ts';
import type { ApiError, ApiErrorAction } from './api-error.ts';

export interface ApiErrorTexts {
  title: string;
  message: string;
  /** The server's own message, in any language, where our text is too general. */
  detail?: string;
  /** The recovery actions, best first. */
  buttons: { action: ApiErrorAction['type']; label: string }[];
}

export interface ApiErrorWording {
  title: string;
  message: string;
  /** The label of the primary action. */
  button: string;
}

export interface ApiErrorOverrides extends Partial<ApiErrorWording> {
  /** Takes the place of the recovery actions. `null` removes them. */
  link?: { name: string; url: string } | null;
}

type NameOf<Key> = Key extends `error.${infer Name}.title` ? Name : never;
type ErrorName = NameOf<keyof typeof apiErrorTexts>;

/** These keys share the texts of another key. */
const sameTexts: Partial<Record<ErrorName, readonly string[]>> = {
  '400': ['422'],
  '402': ['110', '116', '118', '48713', 'credit', 'credit-personal'],
  '403': ['host-capability-missing'],
  '406': ['10406', '10407'],
  '10409': ['10411'],
  '10605': ['10424'],
  '80411': ['80412', '80413', '80414', '10412'],
  'credit-enterprise': ['117', '122'],
  'monthly-limit': ['119', 'monthly-limit-personal', 'monthly-limit-enterprise'],
  overflow: ['session-context-overflow', 'session-history-overflow'],
};

const unspecific: readonly string[] = [
  '400',
  '402',
  '403',
  '404',
  '10424',
  '10500',
  'engine-workspace-unsafe',
];

/** Returns the key under which a code's texts are filed. Omit `isPersonal` if the account's kind is unknown. */
export function resolveApiErrorTextKey(code: number | string, isPersonal?: boolean): string {
  switch (Number(code)) {
    case SDK_REQUEST_ERROR_CODE:
      return SERVICE_UNAVAILABLE_ERROR_KEY;
    case SDK_USAGE_LIMIT_EXCEEDED_ERROR_CODE:
    case REQUEST_RATE_LIMIT_ERROR_CODE:
      return REQUEST_RATE_LIMIT_ERROR_KEY;
    case CREDIT_EXHAUSTION_ERROR_CODE:
      if (isPersonal === undefined) return UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY;
      return isPersonal
        ? PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY
        : ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY;
    default:
      return String(code);
  }
}

/** Returns the name of a key's packaged texts, or "unknown" if it has none. */
export function findApiErrorName(t: Pick<PageTranslator, 'has'>, errorKey: string): ErrorName {
  const [alias] = Object.entries(sameTexts).find(([, keys]) => keys.includes(errorKey)) ?? [];
  const wanted = alias ?? errorKey;
  return t.has(`error.${wanted}.title`) ? (wanted as ErrorName) : 'unknown';
}

/** Returns the texts and actions that explain a failed turn to the user. Overrides replace packaged texts. */
export function describeApiError(
  t: PageTranslator,
  error: ApiError,
  overrides: Partial<ApiErrorWording> = {},
): ApiErrorTexts {
  const { errorKey, errorMessage: reason, primaryAction, secondaryAction } = error;
  const name = findApiErrorName(t, errorKey);
  return {
    title: overrides.title || t(`error.${name}.title`),
    message: overrides.message || t(`error.${name}.message`, { reason }),
    // A reason of only a word or two is a code, not an explanation.
    ...(unspecific.includes(name) && /\S\s+\S+\s+\S/.test(reason) && { detail: reason }),
    buttons: [primaryAction, secondaryAction].flatMap((action) =>
      !action || action.type === 'none'
        ? []
        : [
            {
              action: action.type,
              label:
                (action === primaryAction && overrides.button) || t(`errorAction.${action.type}`),
            },
          ],
    ),
  };
}
