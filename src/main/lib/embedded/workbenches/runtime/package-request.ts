import { fieldsOf, textOf } from '#main/lib/agent-engines/events/wire-values.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { ActiveCall } from './package-process.ts';

/** Describes what a package asks the user. Its words are the request, and never pose as those of the application. */
export function describePackageRequest(
  { requester, input }: Pick<ActiveCall, 'requester' | 'input'>,
  payload: unknown,
): ApprovalDescription {
  const { title, text } = fieldsOf(payload);
  const words = [textOf(title), textOf(text)].filter(Boolean).join('\n\n');
  return {
    requester,
    title: t('permissions.packageAsks', { name: requester }),
    subject: words || JSON.stringify(input, null, 2),
  };
}
