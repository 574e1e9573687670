import { appendPagesPublishAccessPolicy } from '#main/lib/pages/page-access.ts';
import type { PromptBlock } from '#shared/cloud-sessions/protocol.ts';
import { validateUserMessageParts } from '#shared/cloud-tasks/cloud-message.ts';
import type { CloudMessageFields } from '#shared/cloud-tasks/window-draft.ts';
import { wrapAgentContentText } from '#shared/messages/agent-content.ts';
import { annotationPromptContext } from '#shared/messages/annotations/compile.ts';
import type { PreparedAttachment } from '../files/attachment-slot.ts';

/**
 * Returns a message in the form that the service takes. Annotations and the rule for published pages follow the text, as context
 * that users do not see.
 */
export function buildCloudPrompt(
  {
    text,
    userMessageParts,
    pagesPublishAccess,
  }: Pick<CloudMessageFields, 'text' | 'userMessageParts' | 'pagesPublishAccess'>,
  attachments: readonly PreparedAttachment[],
): PromptBlock[] {
  const parts = userMessageParts ? validateUserMessageParts(userMessageParts).parts : [];
  const context = parts
    .filter((part) => part.type === 'data-annotation')
    .map((part) => annotationPromptContext(part, parts));
  const policy = appendPagesPublishAccessPolicy('', pagesPublishAccess);
  if (policy) context.push(wrapAgentContentText(policy));
  return [
    ...[text, ...context]
      .filter((block) => block.trim() !== '')
      .map((block) => ({ type: 'text' as const, text: block })),
    ...attachments.map(({ fileName: name, jupaId: uri }) => ({
      type: 'resource_link' as const,
      name,
      uri,
    })),
  ];
}
