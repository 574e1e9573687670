import { getDefaultStore } from 'jotai';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { NotificationCard, ProjectedMessage } from '#shared/notification-center/inbox.ts';

/** Returns the message in the user's language, or else in English or in any other. */
export function cardOf({ contents, unsupported }: ProjectedMessage): NotificationCard {
  if (unsupported) return { title: t('notificationCenter.unsupported') };
  const language = getDefaultStore().get(languageAtom).toLowerCase();
  const [short = language] = language.split('-');
  const related = Object.keys(contents).find((key) => key.split('-')[0] === short);
  const key = [language, short, related, 'en', 'en-us'].find(
    (candidate) => candidate !== undefined && Object.hasOwn(contents, candidate),
  );
  return contents[key ?? Object.keys(contents)[0]!]!;
}
