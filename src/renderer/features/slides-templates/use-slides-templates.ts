import { useQuery } from '@tanstack/react-query';
import type { Attachment, Draft } from '#renderer/platform/composer/draft.ts';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SlidesTemplate } from '#shared/slides-templates/records.ts';

const presentationType =
  'application/vnd.openxmlformats-officedocument.presentationml.presentation';

export const failures: FailureTexts = {
  SLIDES_TEMPLATE_EXISTS: 'slidesTemplates.exists',
  SLIDES_TEMPLATE_FILE_INVALID: 'slidesTemplates.invalidFile',
  SLIDES_TEMPLATE_NAME_INVALID: 'slidesTemplates.invalidName',
  SLIDES_TEMPLATE_NOT_FOUND: 'slidesTemplates.gone',
};

/** The titles of the templates that come with the application. */
const titles = new Map([
  ['slidesTemplates.quarterlyReview', () => t('slidesTemplates.quarterlyReview')],
  ['slidesTemplates.projectProposal', () => t('slidesTemplates.projectProposal')],
  ['slidesTemplates.training', () => t('slidesTemplates.training')],
]);

export function useSlidesTemplates({ isEnabled = true } = {}) {
  return useQuery({
    ...useRpc().slidesTemplates.list.queryOptions(),
    enabled: isEnabled,
    refetchOnMount: 'always',
  });
}

export function titleOf({ titleKey = '', title }: SlidesTemplate): string {
  return titles.get(titleKey)?.() ?? title;
}

/** Returns the draft with the template attached. It replaces another one, because a task has one design. */
export function withTemplate(draft: Draft, template: SlidesTemplate): Draft {
  const { attachment, hasPresentation } = template;
  const added: Attachment = {
    id: `slides-template:${crypto.randomUUID()}`,
    name: hasPresentation ? `${titleOf(template)}.pptx` : `${titleOf(template)}.md`,
    mediaType: hasPresentation ? presentationType : 'text/markdown',
    size: attachment.size,
    path: attachment.path,
    isOwnFile: true,
  };
  const others = draft.attachments.filter(({ id }) => !id.startsWith('slides-template:'));
  return { ...draft, attachments: [...others, added] };
}
