import type { apiErrorTexts } from '#shared/locale/texts/api-errors.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { ApiError, ApiErrorAction } from './api-error.ts';

export interface ApiErrorTexts {
  title: string;
  message: string;
  /** The server's own message, in any language, where our text is too general. */
  detail?: string;
  /** The recovery actions, best first. */
  buttons: { action: ApiErrorAction['type']; label: string }[];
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

const unspecific: readonly string[] = ['400', '402', '403', '404', '10424', '10500'];

/** Returns the texts and actions that explain a failed turn to the user. */
export function describeApiError(t: PageTranslator, error: ApiError): ApiErrorTexts {
  const { errorKey, errorMessage: reason, primaryAction, secondaryAction } = error;
  const [alias] = Object.entries(sameTexts).find(([, keys]) => keys.includes(errorKey)) ?? [];
  const wanted = alias ?? errorKey;
  const name = t.has(`error.${wanted}.title`) ? (wanted as ErrorName) : 'unknown';
  return {
    title: t(`error.${name}.title`),
    message: t(`error.${name}.message`, { reason }),
    // A reason of only a word or two is a code, not an explanation.
    ...(unspecific.includes(name) && /\S\s+\S+\s+\S/.test(reason) && { detail: reason }),
    buttons: [primaryAction, secondaryAction].flatMap((action) =>
      !action || action.type === 'none'
        ? []
        : [{ action: action.type, label: t(`errorAction.${action.type}`) }],
    ),
  };
}
