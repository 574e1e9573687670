import { apiErrorTexts } from '#shared/locale/texts/api-errors.ts';
import { translate } from '#shared/locale/translate.ts';
import type { ApiError, ApiErrorAction } from './api-error.ts';

export interface ApiErrorTexts {
  title: string;
  message: string;
  /** What the user can do, the best first. */
  buttons: { action: ApiErrorAction['type']; label: string }[];
}

type NameOf<Key> = Key extends `error.${infer Name}.title` ? Name : never;
type ErrorName = NameOf<keyof typeof apiErrorTexts>;

/** Keys that read like another. */
const sameTexts: Partial<Record<ErrorName, readonly string[]>> = {
  '400': ['422'],
  '406': ['10406', '10407'],
  '10409': ['10411'],
  '10605': ['424', '10424'],
  '80411': ['80412', '80413', '80414'],
  credit: ['402', '110', '116', '118', '48713', 'credit-personal'],
  'credit-enterprise': ['117', '122'],
  'monthly-limit': ['119', 'monthly-limit-personal', 'monthly-limit-enterprise'],
  overflow: ['session-context-overflow', 'session-history-overflow'],
};

/** How a failed turn is explained to the user. */
export function describeApiError(language: string, error: ApiError): ApiErrorTexts {
  const { errorKey } = error;
  const [alias] = Object.entries(sameTexts).find(([, keys]) => keys.includes(errorKey)) ?? [];
  const name = alias ?? errorKey;
  const known = isErrorName(name) ? name : 'unknown';
  const actions = [error.primaryAction, error.secondaryAction];
  return {
    title: translate(language, `error.${known}.title`),
    message: translate(language, `error.${known}.message`),
    buttons: actions.flatMap((action) =>
      !action || action.type === 'none'
        ? []
        : [{ action: action.type, label: translate(language, `errorAction.${action.type}`) }],
    ),
  };
}

function isErrorName(name: string): name is ErrorName {
  return `error.${name}.title` in apiErrorTexts;
}
