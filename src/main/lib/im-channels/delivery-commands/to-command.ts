import { convertPresentation as renderPresentation } from '../framework/platform-adapter/convert-presentation.ts';
import type { Presentation } from '../framework/plugins/reply-records.ts';
import type {
  DeliveryRequest,
  RuntimeDeliveryCommand,
  RuntimeOperation,
} from './runtime-delivery-command.ts';

export function toCommand(
  request: DeliveryRequest,
  operation: RuntimeOperation,
  isMarkdownAllowed: boolean,
): RuntimeDeliveryCommand {
  const { target, presentation, logicalMessageId, deliveryHints, sourceSubChatId } = request;
  const { forcePlainText, purpose, turnComplete } = deliveryHints ?? {};
  return {
    operation,
    logicalMessageId,
    conversationId: target.conversationId,
    target,
    presentation,
    ...convertPresentation(presentation, isMarkdownAllowed),
    replyContext: target.opaqueRoute,
    forcePlainText,
    purpose,
    turnComplete,
    sourceSubChatId,
    ...('lane' in request && request.lane && { lane: request.lane, sequence: request.sequence }),
  };
}

/** Returns the presentation as text. Only local files become media. */
export function convertPresentation(
  presentation: Presentation,
  isMarkdownAllowed: boolean,
): Pick<RuntimeDeliveryCommand, 'text' | 'media'> {
  const { text, media } = renderPresentation(presentation, isMarkdownAllowed);
  return media ? { text, media } : { text };
}
