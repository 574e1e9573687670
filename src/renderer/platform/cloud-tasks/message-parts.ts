import type { TurnError } from '#main/lib/cloud-tasks/records/decode-records.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { builtinToolPrefix, NETWORK_ACCESS_TOOL } from '#shared/mcp/tool-names.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { decodePercent, findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { widgetToolNames } from '#shared/messages/widgets.ts';

type PartOf<Type extends TurnViewPart['type']> = Extract<TurnViewPart, { type: Type }>;

const partsOfAnswers = new WeakMap<TurnViewPart, readonly MessagePart[]>();

/** Returns the same parts for the same part of a task's answer, so that only what has changed is drawn again. */
function toAnswerParts(part: TurnViewPart): readonly MessagePart[] {
  let parts = partsOfAnswers.get(part);
  if (!parts) {
    parts = convert(part);
    partsOfAnswers.set(part, parts);
  }
  return parts;
}

const deniedCalls = new WeakMap<TurnViewPart, readonly MessagePart[]>();

/** Returns the parts of an answer. What the user has decided about a call is shown with the call. */
export function toAnswer(parts: readonly TurnViewPart[]): MessagePart[] {
  const calls = new Set(
    parts.flatMap((part) => (part.type === 'tool-invocation' ? [part.toolCallId] : [])),
  );
  const denied = new Set<string>();
  for (const part of parts)
    if (part.type === 'confirmation' && part.state === 'rejected') denied.add(part.toolCallId);
  return parts.flatMap((part): readonly MessagePart[] => {
    if (part.type === 'confirmation' && calls.has(part.toolCallId)) return [];
    if (part.type !== 'tool-invocation' || !denied.has(part.toolCallId)) return toAnswerParts(part);
    const shown =
      deniedCalls.get(part) ??
      convertCall(part).map((call) => ({ ...call, permission: { approved: false } }));
    deniedCalls.set(part, shown);
    return shown;
  });
}

/** Returns the parts of a message that the user has sent. */
export function toQuestionParts(parts: readonly TurnViewPart[]): MessagePart[] {
  const first = parts.find(({ type }) => type === 'text');
  return parts.flatMap((part): MessagePart[] => {
    if (part.type === 'text') {
      const hasMentions = findMentionTokens(part.text).length > 0;
      const editorBody = part === first ? 'start' : 'continue';
      return [
        { type: 'text', text: part.text, editorBody, ...(!hasMentions && { literal: true }) },
      ];
    }
    if (part.type !== 'resource') return [...toAnswerParts(part)];
    const { partId: clientAttachmentId, name: filename, resourceId } = part;
    const filePath = pathOf(resourceId);
    return [{ type: 'data-file', data: { clientAttachmentId, filename, filePath, mediaType: '' } }];
  });
}

function convert(part: TurnViewPart): MessagePart[] {
  switch (part.type) {
    case 'text':
      return [{ type: 'text', text: part.text }];
    case 'reasoning':
      return [toolPart(part.partId, 'Thinking', { input: { text: part.text } })];
    case 'tool-invocation':
      return convertCall(part);
    case 'plan': {
      const todos = part.entries.map(({ text, state }) => ({
        content: text,
        status: state === 'running' ? 'in_progress' : state,
      }));
      return [toolPart(part.partId, 'TodoWrite', { input: { todos } })];
    }
    case 'question': {
      const { partId, questions, answers, state } = part;
      const isOpen = state !== 'answered';
      const call = { input: { questions }, answers, ...(isOpen && { state: 'input-available' }) };
      return [toolPart(partId, 'AskUserQuestion', call as Partial<ToolPart>)];
    }
    case 'confirmation': {
      const { partId: id, title: toolName, description, notes, state } = part;
      // The card shows it until it is decided.
      if (state !== 'approved' && state !== 'rejected') return [];
      // Any other title is how the computer that asks has described the call.
      const title = toolName === NETWORK_ACCESS_TOOL ? undefined : toolName;
      const command = [title, description, notes].filter(Boolean).join('\n\n');
      return [{ type: 'permission-result', id, toolName, command, approved: state === 'approved' }];
    }
    case 'permission':
      return part.state === 'pending' ? [notice('UNSUPPORTED_INTERACTION')] : [];
    case 'notice':
      return [notice(part.code)];
    case 'resource': {
      const { resourceId: artifactId } = part;
      const fileName = fileNameOf(part.name);
      const place = pathOf(artifactId);
      // Other services name their files by ids.
      const path = fileNameOf(place) === fileName ? place : fileName;
      return [{ ...product, artifactId, fileName, path }];
    }
    case 'artifact-link': {
      const { partId: artifactId, eventData, createdAt } = part;
      const sourceToolCallId = eventData._meta.tool_call_id;
      const state = 'output-available' as const;
      const link = {
        type: 'artifact-link' as const,
        artifactId,
        sourceToolCallId,
        eventData,
        state,
      };
      return [createdAt === undefined ? link : { ...link, createdAt }];
    }
    case 'annotation':
      return [{ type: 'data-annotation', data: part.data }];
    case 'source-reference':
      return [];
  }
}

/** Returns the path in the task's folder. Another computer sends it in a URI. */
function pathOf(resourceId: string): string {
  const [, path] = /^dovri-artifact:\/\/[^/]+\/(.+)$/.exec(resourceId) ?? [];
  return decodePercent(path ?? '') || resourceId;
}

const product = {
  type: 'artifact',
  state: 'output-available',
  disposition: 'published',
  mediaType: 'file',
} as const;

const callStates: Record<PartOf<'tool-invocation'>['state'], ToolPart['state']> = {
  pending: 'input-available',
  running: 'input-available',
  success: 'output-available',
  error: 'output-error',
  unknown: 'call',
};

function convertCall(part: PartOf<'tool-invocation'>): MessagePart[] {
  const { toolCallId, toolName, toolIdentity = toolName, toolInputText, widget, display } = part;
  if (widget) {
    const { title, html: widget_code, data } = widget;
    const input = { title, widget_code, data };
    return [toolPart(toolCallId, builtinToolPrefix + widgetToolNames.show, { input })];
  }
  const input = toolInputText === undefined ? undefined : parseJson(toolInputText);
  const call = toolPart(toolCallId, toolIdentity, {
    state: callStates[part.state],
    // A long input is cut, and then no longer JSON.
    ...(isRecord(input) ? { input } : { inputText: toolInputText }),
    output: part.outputText,
    errorText: part.errorText,
    ...(display && { display }),
  });
  const { url, domain: fileName } = part.pagePublication ?? {};
  if (url === undefined) return [call];
  return [call, { ...product, artifactId: `${toolCallId}:page`, fileName, url }];
}

function toolPart(toolCallId: string, toolName: string, fields: Partial<ToolPart>): ToolPart {
  return { type: `tool-${toolName}`, toolCallId, toolName, state: 'output-available', ...fields };
}

function notice(code: PartOf<'notice'>['code']): MessagePart {
  return { type: 'text', text: `*${t(`backgroundTasks.notice.${code}`)}*` };
}

const failureTexts = lookupTable<LabelKey>({
  SANDBOX_UNAVAILABLE: 'taskEnvironment.obstacle.no-sandbox',
  MODEL_REQUIRED: 'cloudConversation.modelUnavailable',
  SIGNED_OUT: 'cloudConversation.taskIdentityUnavailable',
  STORAGE_FULL: 'cloudConversation.storageFull',
  // The service ended in the middle of the turn.
  interrupted: 'cloudConversation.interrupted',
});

/** Says why a turn has failed. The service's own words are in English. */
export function toFailurePart({ message, data, explanation }: TurnError): MessagePart {
  const key = failureTexts[isRecord(data) ? String(data.code) : message];
  if (!key && explanation) return explanation;
  return { type: 'error', errorText: key ? t(key) : message };
}
