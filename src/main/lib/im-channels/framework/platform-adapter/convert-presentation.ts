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
import { linkRemotePictures } from './remote-pictures.ts';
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
    case 'text': {
      // Such platforms read every text as Markdown, also a question of the agent.
      const { text } = presentation;
      return { text: isMarkdownCapable ? linkRemotePictures(text) : text };
    }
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
        text: writePermission(presentation, isMarkdownCapable) ?? t('channels.permission.inWindow'),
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

const fence = '```';

/**
 * Returns a request for approval as text, for platforms without cards. Where Markdown is read, it stands in blocks of
 * code. Returns undefined if a part could end its block, because not every platform knows longer fences.
 */
export function writePermission(
  { title, subject, notes }: OutsideApproval,
  isMarkdownCapable: boolean,
): string | undefined {
  const parts = [title, notes, subject].filter(Boolean);
  if (!isMarkdownCapable) return parts.join('\n\n');
  if (parts.some((part) => part.includes(fence))) return undefined;
  return parts.map((part) => `${fence}\n${part}\n${fence}`).join('\n');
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
    text: linkRemotePictures(steps.map(describeToolStep).join('\n')),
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
