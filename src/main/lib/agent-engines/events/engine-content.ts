/** Holds what an engine sent under `_meta`. */
export type EngineMetadata = Record<string, unknown>;

export interface EngineAnnotations {
  audience?: ('assistant' | 'user')[];
  lastModified?: string;
  priority?: number;
  metadata?: EngineMetadata;
}

export type EngineContentBlock = { annotations?: EngineAnnotations; metadata?: EngineMetadata } & (
  | { type: 'text'; text: string }
  | { type: 'image'; mimeType: string; data?: string; uri?: string }
  | { type: 'audio'; mimeType: string; data: string }
  | {
      type: 'resource-link';
      uri: string;
      name: string;
      title?: string;
      description?: string;
      mimeType?: string;
      size?: number;
    }
  | { type: 'resource'; uri: string; mimeType?: string; text?: string }
);

export type EngineTextBlock = Extract<EngineContentBlock, { type: 'text' }>;

export type EngineToolCallContent = { metadata?: EngineMetadata } & (
  | { type: 'content'; content: EngineContentBlock }
  | { type: 'diff'; path: string; newText: string; oldText?: string | null }
  | { type: 'terminal'; terminalId: string }
);

export interface EngineToolLocation {
  path: string;
  line?: number;
}

export interface EnginePlanEntry {
  content: string;
  priority: 'high' | 'medium' | 'low';
  status: 'pending' | 'in-progress' | 'completed';
  metadata?: EngineMetadata;
}

export type EnginePlan = { planId: string; metadata?: EngineMetadata } & (
  | { type: 'entries'; entries: EnginePlanEntry[] }
  | { type: 'file'; uri: string }
  | { type: 'markdown'; content: string }
);

export interface EngineCommand {
  name: string;
  description: string;
  inputHint?: string;
  metadata?: EngineMetadata;
}

/** Returns the blocks as plain text, with a placeholder for each block that has none. */
export function projectEngineContentText(blocks: readonly EngineContentBlock[]): string {
  return blocks.map(textOfBlock).join('');
}

function textOfBlock(block: EngineContentBlock): string {
  if (block.type === 'text') return block.text;
  if (block.type === 'image') return `[Image: ${block.uri ?? block.mimeType}]`;
  if (block.type === 'audio') return `[Audio: ${block.mimeType}]`;
  if (block.type === 'resource-link') return `[${block.name}](${block.uri})`;
  return block.text === undefined ? `[Resource: ${block.uri}]` : `[${block.uri}]\n${block.text}`;
}
