import { formatAutoReplyFallback } from '../framework/platform-adapter/auto-reply.ts';
import { convertPresentation } from '../framework/platform-adapter/convert-presentation.ts';
import { renderPortableRichText } from '../framework/platform-adapter/render-rich-text.ts';
import type {
  MediaPresentationItem,
  Presentation,
  ToolProgressPresentation,
} from '../framework/plugins/reply-records.ts';

export interface WeixinPayload {
  /** Can be empty. */
  text: string;
  media: readonly MediaPresentationItem[];
}

/** Reduces a presentation to text and files, which is all that a WeChat conversation can show. */
export function toWeixinPayload(presentation: Presentation): WeixinPayload {
  if (presentation.kind !== 'media') return { text: toText(presentation), media: [] };
  return { text: presentation.caption ?? '', media: presentation.items };
}

function toText(presentation: Exclude<Presentation, { kind: 'media' }>): string {
  switch (presentation.kind) {
    case 'text':
      return presentation.text;
    case 'markdown':
      return presentation.markdown;
    case 'rich-text':
      return renderPortableRichText(presentation.document, 'plain-text');
    case 'auto-reply':
      return formatAutoReplyFallback(presentation);
    case 'tool-progress':
      return describeProgress(presentation);
    case 'permission':
      return convertPresentation(presentation, false).text;
    case 'question': {
      const options = presentation.options.map(({ label }) => `- ${label}`);
      return [presentation.title, ...options].join('\n');
    }
    case 'error':
      return `\u26A0\uFE0F ${presentation.title}\n\n${presentation.description}`;
  }
}

function describeProgress({ status, steps }: ToolProgressPresentation): string {
  const step = steps.at(-1);
  if (!step) return '';
  const detail = step.safeDetail ? `：${step.safeDetail}` : '';
  return `${status === 'running' ? '🔧' : '✅'} ${step.toolName}${detail}`;
}
