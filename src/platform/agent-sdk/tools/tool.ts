import * as z from 'zod';
import type { ImageBlock, TextBlock } from '#shared/model-api/messages.ts';

export type ToolContent = string | (TextBlock | ImageBlock)[];

export interface ToolOutput {
  /** What the model reads. */
  content: ToolContent;
  isError?: boolean;
  /** The complete result for the host; the content when it is left out. */
  detail?: unknown;
}

export interface ToolCall {
  id: string;
  signal: AbortSignal;
  /** The call that started the sub-agent which makes this one. */
  parentToolUseId: string | null;
}

/** That somebody has to allow the call, and what it reaches outside the session's directories. */
export interface ToolGuard {
  blockedPath?: string;
}

type ToolInput = Record<string, unknown>;

export interface Tool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** Changes nothing that another call could trip over, so it may run beside others. */
  isParallel: boolean;
  /** The input as the tool wants it; throws a `ToolError` that tells the model what is wrong. */
  parse: (input: ToolInput) => ToolInput;
  /** The same for an input that came back from whoever allowed the call. */
  parseApproved: (input: ToolInput) => ToolInput;
  guard: (input: ToolInput) => Promise<ToolGuard | undefined>;
  run: (input: ToolInput, call: ToolCall) => Promise<ToolOutput>;
}

/** A refusal or failure in words for the model. */
export class ToolError extends Error {
  override readonly name = 'ToolError';
}

/** Whoever refused a call wants the whole turn to end. */
export class TurnStopped extends Error {
  override readonly name = 'TurnStopped';
}

interface ToolSpecification<Input extends ToolInput> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  /** When the person who allows the call fills something in. */
  approvedInput?: z.ZodType<Input>;
  isParallel?: boolean;
  guard?: (input: Input) => Promise<ToolGuard | undefined> | ToolGuard | undefined;
  run: (input: Input, call: ToolCall) => Promise<ToolOutput> | ToolOutput;
}

/** A native tool: its schema tells the model what to write and checks what it wrote. */
export function defineTool<Input extends ToolInput>(tool: ToolSpecification<Input>): Tool {
  const reader = (schema: z.ZodType<Input>) => (input: ToolInput) => {
    const parsed = schema.safeParse(input);
    if (parsed.success) return parsed.data;
    throw new ToolError(`The input does not fit ${tool.name}:\n${z.prettifyError(parsed.error)}`);
  };
  return {
    name: tool.name,
    description: tool.description,
    inputSchema: z.toJSONSchema(tool.input, { io: 'input' }),
    isParallel: tool.isParallel ?? false,
    parse: reader(tool.input),
    parseApproved: reader(tool.approvedInput ?? tool.input),
    // The runner hands over only what `parse` returned.
    guard: async (input) => tool.guard?.(input as Input),
    run: async (input, call) => tool.run(input as Input, call),
  };
}

export function textOf(content: ToolContent): string {
  if (typeof content === 'string') return content;
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}
