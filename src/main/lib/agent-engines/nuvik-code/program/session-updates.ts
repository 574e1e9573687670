import type { ContentBlock } from '@agentclientprotocol/sdk';
import { type EngineContentBlock, projectEngineContentText } from '../../events/engine-content.ts';
import type { EngineEvent, EngineEventScope } from '../../events/engine-event.ts';
import type { EnginePromptInput } from '../../events/engine-session.ts';
import { NATIVE_TOOL_NAMES_BY_ENGINE } from '#shared/agent-engines/native-tools.ts';
import { HOST_METADATA_KEY } from '../../events/wire-values.ts';

const nativeToolNames = new Map(Object.entries(NATIVE_TOOL_NAMES_BY_ENGINE.vudivadaz));

export function toNativeToolName(sdkName: string): string {
  return nativeToolNames.get(sdkName) ?? sdkName;
}

export function toPromptInput(blocks: readonly ContentBlock[]): EnginePromptInput {
  return {
    text: blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n'),
    images: blocks.flatMap((block) =>
      block.type === 'image' ? { data: block.data, mimeType: block.mimeType } : [],
    ),
    resourceLinks: blocks.flatMap((block) =>
      block.type === 'resource_link' ? { uri: block.uri, name: block.name } : [],
    ),
  };
}

/** Returns the ACP update for an event, or undefined if the client derives the event from the others. */
export function toSessionUpdate(event: EngineEvent, scope: EngineEventScope): object | undefined {
  const update = describe(event);
  if (!update || scope.kind === 'root') return update;
  return { ...update, _meta: { [HOST_METADATA_KEY]: { childRun: scope } } };
}

function describe(event: EngineEvent): object | undefined {
  if (event.type === 'TextDelta' || event.type === 'ThinkingDelta') {
    const sessionUpdate =
      event.type === 'TextDelta' ? 'agent_message_chunk' : 'agent_thought_chunk';
    return {
      sessionUpdate,
      messageId: event.messageId,
      content: { type: 'text', text: event.delta },
    };
  }
  if (event.type === 'ToolCallStart') {
    const { toolCallId, input: rawInput } = event;
    const title = toNativeToolName(event.toolName);
    return { sessionUpdate: 'tool_call', toolCallId, title, rawInput, status: 'in_progress' };
  }
  if (event.type === 'ToolCallResult') {
    return {
      sessionUpdate: 'tool_call_update',
      toolCallId: event.toolCallId,
      status: event.isError ? 'failed' : 'completed',
      content: event.content.map((block) => ({ type: 'content', content: toAcpContent(block) })),
    };
  }
  if (event.type !== 'CompactionUpdated') return undefined;
  const { compactionId, status, summary, error } = event;
  return {
    sessionUpdate: 'compaction_update',
    compactionId,
    status: status.replace('-', '_'),
    summary,
    error,
  };
}

function toAcpContent(block: EngineContentBlock): ContentBlock {
  return block.type === 'image' && block.data
    ? { type: 'image', data: block.data, mimeType: block.mimeType }
    : { type: 'text', text: projectEngineContentText([block]) };
}
