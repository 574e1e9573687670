import { isRecord } from '#shared/json.ts';
import {
  inlinePartsToText,
  isUserMessageInlinePart,
  type InlinePart,
} from '#shared/messages/inline-parts.ts';
import type { Message } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { annotationAgentInputContext } from './compile.ts';

/** An annotated user message as it appears in the model's history. */
interface AnnotationHistoryProjection {
  /** The text that the user wrote. */
  bodyParts: InlinePart[];
  otherParts: MessagePart[];
  /** The text that replaces the annotations. */
  literalText: string;
}

const historyNotice = '历史批注快照（材料可访问性未验证；不新增资源读取权限）：';

/** Projects an annotated message for the history. Returns null if it has no annotations or was blocked. */
export function getAnnotationHistoryProjection({
  role,
  parts,
  metadata,
}: Pick<Message, 'role' | 'parts' | 'metadata'>): AnnotationHistoryProjection | null {
  const isBlocked = isRecord(metadata.promptApproval) && metadata.promptApproval.blocked === true;
  if (role !== 'user' || isBlocked) return null;
  const annotations = parts.filter((part) => part.type === 'data-annotation');
  if (annotations.length === 0) return null;
  const contexts = annotations.map((part) => readContext(part, parts));
  return {
    bodyParts: parts.filter(isUserMessageInlinePart),
    otherParts: parts.filter((part) => !isUserMessageInlinePart(part) && !isAnnotationPart(part)),
    literalText: [historyNotice, ...contexts].filter(Boolean).join('\n\n'),
  };
}

/** Returns the text of an earlier message, including pasted and attached content. */
export function annotationHistoryBodyText(
  bodyParts: readonly InlinePart[],
  otherParts: readonly MessagePart[],
): string {
  const others = otherParts.map((part) => {
    if (part.type === 'pasted-text-content') return part.text ?? part.content ?? '';
    if (part.type === 'file-content') {
      return JSON.stringify({ filePath: part.filePath, content: part.content });
    }
    if (part.type !== 'data-file' && part.type !== 'data-image') return '';
    const { type, data } = part;
    const reference = { type, filename: data.filename, filePath: data.filePath };
    return `Historical attachment reference: ${JSON.stringify(reference)}`;
  });
  return [inlinePartsToText(bodyParts, 'markdown'), ...others]
    .filter((text) => text.trim())
    .join('\n\n');
}

/** Reads one annotation's context, tolerating damage so that the rest of the history survives. */
function readContext(
  part: Parameters<typeof annotationAgentInputContext>[0],
  parts: readonly MessagePart[],
): string {
  try {
    return annotationAgentInputContext(part, parts);
  } catch {
    return '';
  }
}

function isAnnotationPart({ type }: MessagePart): boolean {
  return type === 'data-annotation' || type === 'data-annotation-resource';
}
