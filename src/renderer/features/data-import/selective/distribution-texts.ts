import { getDefaultStore } from 'jotai';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  SelectiveCounts,
  SelectiveItem,
  SelectivePreviewView,
  SelectiveTarget,
} from '#shared/data-import/selective-requests.ts';
import { type LocalizedText, resolveLocaleString } from '#shared/profile/product.ts';
import { remainingNamespaceCounts } from './preview-rules.ts';

/** Names an account as the user knows it. */
export function targetName({ kind, organizationName }: SelectiveTarget): string {
  return organizationName ?? t(`selectiveMigration.account.${kind}`);
}

/** Returns the heading above the first item of each mode, if the application has several. */
export function groupHeader(
  view: SelectivePreviewView,
  item: SelectiveItem,
  previous: SelectiveItem | undefined,
): string | undefined {
  const group = view.groups.find(({ sessionNamespace }) => sessionNamespace === item.group);
  if (!group || previous?.group === item.group) return undefined;
  const { chats, tasks, extensions } = remainingNamespaceCounts(view, group.sessionNamespace);
  const values = { label: localize(group.label), count: chats + tasks };
  if (extensions === 0 || !view.extensionLabel) return t('selectiveMigration.groupHeader', values);
  return t('selectiveMigration.groupHeaderWithExtensions', {
    ...values,
    extensions: String(extensions),
    extensionLabel: localize(view.extensionLabel),
  });
}

/** Says what a target gets while the user divides the tasks. */
export function historyDistribution(
  share: SelectiveCounts,
  extensionLabel: LocalizedText | null,
): string {
  const values = { chats: String(share.chats), tasks: String(share.tasks) };
  if (share.extensions === 0) return t('selectiveMigration.historyDistribution', values);
  const withExtensions = { ...values, extensions: String(share.extensions) };
  return extensionLabel
    ? t('selectiveMigration.historyDistributionWithLabeledExtensions', {
        ...withExtensions,
        label: localize(extensionLabel),
      })
    : t('selectiveMigration.historyDistributionWithExtensions', withExtensions);
}

/** Says what a target will get, before the user confirms it. */
export function reviewDistribution(
  { chats, tasks, extensions }: SelectiveCounts,
  extensionLabel: LocalizedText | null,
): string {
  const counts = { chats: String(chats), tasks: String(tasks) };
  if (extensions === 0 || !extensionLabel) {
    return tasks > 0
      ? t('selectiveMigration.reviewDistribution', counts)
      : t('selectiveMigration.reviewTaskCount', { count: chats });
  }
  const added = { extensions: String(extensions), label: localize(extensionLabel) };
  return tasks > 0
    ? t('selectiveMigration.reviewDistributionWithExtensions', { ...counts, ...added })
    : t('selectiveMigration.reviewTaskCountWithExtensions', { count: chats, ...added });
}

export function localize(text: LocalizedText): string {
  return resolveLocaleString(text, getDefaultStore().get(languageAtom));
}
