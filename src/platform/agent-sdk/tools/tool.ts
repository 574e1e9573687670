import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import type { ImageBlock, TextBlock } from '#shared/model-api/messages.ts';
import { shortenSchema } from './short-schema.ts';

export type ToolContent = string | (TextBlock | ImageBlock)[];

export interface ToolOutput {
  /** The content that the model reads. */
  content: ToolContent;
  isError?: boolean;
  /** The complete result for the host. Defaults to the content. */
  detail?: unknown;
}

export interface ToolCall {
  id: string;
  signal: AbortSignal;
  /** The tool call that started the calling sub-agent, or null for the main agent. */
  parentToolUseId: string | null;
  /** The number of characters that the model reads of the result. A longer result is stored in a file. */
  resultLimit?: number;
  /** The real path for which the call was approved. The tool acts on exactly this one. */
  approvedPath?: string;
}

/** Marks a call as needing permission. */
export interface ToolGuard {
  /** The real path that the call wants to touch. */
  path?: string;
  /** The same path, if it lies outside the session's directories. */
  blockedPath?: string;
}

type ToolInput = Record<string, unknown>;

export type AroundToolRun = (
  call: { name: string; input: ToolInput; signal: AbortSignal },
  run: (input: ToolInput) => Promise<ToolOutput>,
) => Promise<ToolOutput>;

export interface Tool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** True if the tool changes nothing that other calls depend on, so it may run in parallel. */
  isParallel: boolean;
  /** Validates the input. Throws an error that tells the model what is wrong. */
  parse: (input: ToolInput) => ToolInput;
  /** Validates an input that came back with the permission. */
  parseApproved: (input: ToolInput) => ToolInput;
  guard: (input: ToolInput) => Promise<ToolGuard | undefined>;
  run: (input: ToolInput, call: ToolCall) => Promise<ToolOutput>;
}

/** Signals that a call was denied and the whole turn must end. */
export class TurnStopped extends CodedError {
  constructor(message: string) {
    super('TURN_STOPPED', { message });
  }
}

interface ToolSpecification<Input extends ToolInput> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  /** The schema of the approved input, if the user adds to it when allowing the call. */
  approvedInput?: z.ZodType<Input>;
  isParallel?: boolean;
  guard?: (input: Input) => Promise<ToolGuard | undefined> | ToolGuard | undefined;
  run: (input: Input, call: ToolCall) => Promise<ToolOutput> | ToolOutput;
}

/** Defines a native tool. Its schema both describes the input to the model and validates it. */
export function defineTool<Input extends ToolInput>(tool: ToolSpecification<Input>): Tool {
  const reader = (schema: z.ZodType<Input>) => (input: ToolInput) => {
    const parsed = schema.safeParse(input);
    if (parsed.success) return parsed.data;
    throw new Error(`The input does not fit ${tool.name}:\n${z.prettifyError(parsed.error)}`);
  };
  return {
    name: tool.name,
    description: tool.description,
    inputSchema: shortenSchema(z.toJSONSchema(tool.input, { io: 'input' })),
    isParallel: tool.isParallel ?? false,
    parse: reader(tool.input),
    parseApproved: reader(tool.approvedInput ?? tool.input),
    // The runner hands over only what `parse` returned.
    guard: async (input) => tool.guard?.(input as Input),
    run: async (input, call) => tool.run(input as Input, call),
  };
}
