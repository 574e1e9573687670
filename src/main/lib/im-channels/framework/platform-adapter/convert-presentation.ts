import { t } from '#main/lib/desktop/language.ts';
import type { OutsideApproval } from '#main/lib/security/outside-approval.ts';
import { baseToolName, isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import type {
  MediaPresentationItem,
  Presentation,
  ToolProgressPresentation,
  ToolProgressStep,
} from '../plugins/reply-records.ts';
import { formatAutoReplyFallback } from './auto-reply.ts';
import { renderPortableRichText } from './render-rich-text.ts';

export interface ReplyMedia {
  type: ChannelMediaType;
  path: string;
  fileName?: string;
  mimeType?: string;
}

/** A presentation as a runtime that knows only text and files gets it. */
export interface RenderedPresentation {
  text: string;
  media?: ReplyMedia[];
  contentType?: 'tool-progress';
  toolName?: string;
  toolCallId?: string;
  /** Holds only what may be shown outside the desktop. */
  toolInput?: Record<string, unknown>;
}

export function convertPresentation(
  presentation: Presentation,
  isMarkdownCapable: boolean,
): RenderedPresentation {
  switch (presentation.kind) {
    case 'text':
      return { text: presentation.text };
    case 'markdown':
      return { text: presentation.markdown };
    case 'rich-text': {
      const mode = isMarkdownCapable ? 'markdown' : 'plain-text';
      return { text: renderPortableRichText(presentation.document, mode) };
    }
    case 'media':
      return { text: presentation.caption ?? '', media: listLocalFiles(presentation.items) };
    case 'tool-progress':
      return renderToolProgress(presentation);
    case 'permission':
      return {
        text: isMarkdownCapable
          ? fenceText(writePermission(presentation))
          : writePermission(presentation),
      };
    case 'auto-reply':
      return { text: formatAutoReplyFallback(presentation) };
    case 'question':
      return {
        text: [presentation.title, ...presentation.options.map(({ label }) => `- ${label}`)].join(
          '\n',
        ),
      };
    case 'error':
      return { text: `\u26A0\uFE0F **${presentation.title}**\n\n${presentation.description}` };
  }
}

/** Returns a text as a block of code, which no Markdown in it can end. */
export function fenceText(text: string): string {
  const ticks = Array.from(text.matchAll(/`+/g), ([run]) => run.length);
  const fence = '`'.repeat(Math.max(2, ...ticks) + 1);
  return `${fence}\n${text}\n${fence}`;
}

/** Returns a request for approval as text, for platforms without cards. */
export function writePermission({ title, subject, notes }: OutsideApproval): string {
  return [title, subject, notes].filter(Boolean).join('\n\n');
}

/** Returns a line such as "🔧 Running a command: npm test". */
export function describeToolStep({
  toolName,
  action = 'run-tool',
  safeDetail,
  state,
}: ToolProgressStep): string {
  const mark = state === 'failed' ? '❌' : state === 'completed' ? '✅' : '🔧';
  const label = action === 'run-tool' ? nameTool(toolName) : t(`channels.progress.${action}`);
  return `${mark} ${label}${safeDetail ? `: ${safeDetail}` : ''}`;
}

function nameTool(toolName: string): string {
  if (isPresentArtifactTool(toolName) || toolName === channelToolNames.sendMedia) {
    return t('channels.progress.share-files');
  }
  // The names of the application's own tools mean nothing to people.
  if (/^[a-z]+_(?!_)/.test(toolName)) return t('channels.progress.work');
  return titleOfTool(baseToolName(toolName));
}

function renderToolProgress({ steps }: ToolProgressPresentation): RenderedPresentation {
  const latest = steps.at(-1);
  return {
    text: steps.map(describeToolStep).join('\n'),
    contentType: 'tool-progress',
    toolName: latest?.toolName,
    toolCallId: latest?.toolCallId,
    toolInput: latest?.safeDetail ? { detail: latest.safeDetail } : undefined,
  };
}

function listLocalFiles(items: readonly MediaPresentationItem[]): ReplyMedia[] {
  return items.flatMap(({ mediaType: type, source, fileName, mimeType }) =>
    source.kind === 'local-file' ? [{ type, path: source.path, fileName, mimeType }] : [],
  );
}
