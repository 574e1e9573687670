import { apiErrorTexts } from '#shared/locale/texts/api-errors.ts';
import { translate } from '#shared/locale/translate.ts';
import type { ApiError, ApiErrorAction } from './api-error.ts';

export interface ApiErrorTexts {
  title: string;
  message: string;
  /** The server's own words, where ours say little. They are in any language. */
  detail?: string;
  /** What the user can do, the best first. */
  buttons: { action: ApiErrorAction['type']; label: string }[];
}

type NameOf<Key> = Key extends `error.${infer Name}.title` ? Name : never;
type ErrorName = NameOf<keyof typeof apiErrorTexts>;

/** Keys that read like another. */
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

const unspecific: readonly string[] = ['400', '402', '403', '404', '10424', '10500'];

/** How a failed turn is explained to the user. */
export function describeApiError(language: string, error: ApiError): ApiErrorTexts {
  const { errorKey, errorMessage: reason, primaryAction, secondaryAction } = error;
  const [alias] = Object.entries(sameTexts).find(([, keys]) => keys.includes(errorKey)) ?? [];
  const wanted = alias ?? errorKey;
  const name = isErrorName(wanted) ? wanted : 'unknown';
  return {
    title: translate(language, `error.${name}.title`),
    message: translate(language, `error.${name}.message`, { reason }),
    // A single word is a code.
    ...(unspecific.includes(name) && /\S\s+\S+\s+\S/.test(reason) && { detail: reason }),
    buttons: [primaryAction, secondaryAction].flatMap((action) =>
      !action || action.type === 'none'
        ? []
        : [{ action: action.type, label: translate(language, `errorAction.${action.type}`) }],
    ),
  };
}

function isErrorName(name: string): name is ErrorName {
  return `error.${name}.title` in apiErrorTexts;
}
