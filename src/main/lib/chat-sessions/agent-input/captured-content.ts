import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentContentInput } from '#shared/messages/agent-content-records.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { agentResponseInputToMessageParts, responseInputWithContext } from './response-input.ts';

/** The service that holds the content which applications have handed to a conversation. */
interface ContentService<Capture, Receipt> {
  decodeCapture(capture: Capture): { contents: readonly AgentContentInput[]; receipt: Receipt };
  confirmSubmitted(receipt: Receipt, options: { deadlineAt: number }): Promise<void>;
}

interface TurnContent {
  prompt: string;
  userMessageParts?: UserMessagePart[];
}

interface PreparedContent extends TurnContent {
  annotationSessionContentParts?: UserMessagePart[];
  /** Confirms that the content has reached the agent. Absent if nothing was captured. */
  onSubmitted?: () => Promise<void>;
}

const confirmationTimeoutMs = 5000;

/** Adds captured content to the prompt and the parts of a turn. Throws if the turn would be empty. */
export function prepareCapturedSessionContentInput<Capture, Receipt>(
  contentService: ContentService<Capture, Receipt>,
  capture: Capture,
  request: TurnContent & { annotationInput?: unknown },
): PreparedContent {
  const { contents, receipt } = contentService.decodeCapture(capture);
  const { prompt, userMessageParts } = request;
  if (contents.length === 0) {
    if (prompt || userMessageParts?.length) return { prompt, userMessageParts };
    throw new AgentCapabilityError('INVALID_REQUEST', 'input must contain at least one item');
  }
  const contentParts = agentResponseInputToMessageParts(responseInputWithContext([], contents));
  const promptParts: UserMessagePart[] = prompt
    ? [{ type: 'text', text: prompt, literal: true }]
    : [];
  const texts = contentParts.map((part) => (part.type === 'text' ? part.text : ''));
  return {
    prompt: [prompt, ...texts].filter(Boolean).join('\n'),
    userMessageParts: [
      ...(userMessageParts?.length ? userMessageParts : promptParts),
      ...contentParts,
    ],
    ...(request.annotationInput !== undefined && { annotationSessionContentParts: contentParts }),
    onSubmitted: () =>
      contentService.confirmSubmitted(receipt, { deadlineAt: Date.now() + confirmationTimeoutMs }),
  };
}
