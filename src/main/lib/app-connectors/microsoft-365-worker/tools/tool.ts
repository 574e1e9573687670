import * as z from 'zod';
import {
  findMicrosoft365Tool,
  type Microsoft365ToolName,
} from '#shared/app-connectors/microsoft-365-tools.ts';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import type { WorkerTool, WorkerToolCall } from '../../worker-kit/worker-tool.ts';
import type { Microsoft365Auth } from '../auth/microsoft-365-auth.ts';
import { GraphClient, type GraphDeps, type GraphPage } from '../graph/graph-client.ts';
import type { PageTokens } from '../graph/page-tokens.ts';

export interface ToolRuntime extends GraphDeps {
  auth: Microsoft365Auth;
  pages: PageTokens;
  /** Returns the folder for downloads whose target the agent does not name. */
  getDownloadsDir: () => Promise<string>;
}

/** What a tool works with during one call. */
export interface ToolCall {
  graph: GraphClient;
  runtime: ToolRuntime;
  /** Returns the address behind the name of a next page. */
  openPage: (token: string) => string;
  /** Names the next page, for the end of a list. */
  nameNextPage: (address: string | undefined) => string | undefined;
}

/** A tool's input, for the agent and for `run`. */
type Input<Shape extends z.ZodRawShape> = z.output<z.ZodObject<Shape>>;

export interface ToolDefinition<Shape extends z.ZodRawShape> {
  description: string;
  shape: Shape;
  run: (input: Input<Shape>, call: ToolCall) => Promise<string>;
  /** Says whom a call reaches and what it sends, where the input does not. */
  describe?: (input: Input<Shape>, call: ToolCall) => Promise<CallDescription>;
}

export interface Microsoft365Tool {
  name: Microsoft365ToolName;
  description: string;
  input: z.ZodType;
  run: (input: unknown, call: ToolCall) => Promise<string>;
  describe?: (input: unknown, call: ToolCall) => Promise<CallDescription>;
}

export function createTool<Shape extends z.ZodRawShape>(
  name: Microsoft365ToolName,
  { description, shape, run, describe }: ToolDefinition<Shape>,
): Microsoft365Tool {
  const input = z.strictObject(shape);
  // The input is validated before either function runs.
  return { name, description, input, run, describe } as Microsoft365Tool;
}

/** A tool that does the same in every mailbox or drive. `root` is the path of the one in question. */
export interface RootedDefinition<Shape extends z.ZodRawShape> {
  description: string;
  shape: Shape;
  run: (input: Input<Shape>, call: ToolCall, root: string) => Promise<string>;
  describe?: (input: Input<Shape>, call: ToolCall, root: string) => Promise<CallDescription>;
}

/** A rooted definition whose input type is no longer known. */
export interface RootedTool {
  description: string;
  shape: z.ZodRawShape;
  run: (input: unknown, call: ToolCall, root: string) => Promise<string>;
  describe?: (input: unknown, call: ToolCall, root: string) => Promise<CallDescription>;
}

export function rooted<Shape extends z.ZodRawShape>(
  definition: RootedDefinition<Shape>,
): RootedTool {
  return definition as unknown as RootedTool;
}

/** Creates the tool for the mailbox or drive that `toRoot` finds, with the input that names it. */
export function createRootedTool<Shape extends z.ZodRawShape>(
  name: Microsoft365ToolName,
  { description, shape, run, describe }: RootedTool,
  place: { shape: Shape; toRoot: (input: Input<Shape>) => string },
): Microsoft365Tool {
  const toRoot = (input: unknown): string => place.toRoot(input as Input<Shape>);
  return {
    name,
    description,
    input: z.strictObject({ ...place.shape, ...shape }),
    run: (input, call) => run(input, call, toRoot(input)),
    describe: describe && ((input, call) => describe(input, call, toRoot(input))),
  };
}

export function createToolCall(runtime: ToolRuntime, tool: string, call: WorkerToolCall): ToolCall {
  return {
    graph: new GraphClient(runtime, call),
    runtime,
    openPage: (token) => runtime.pages.open(tool, token),
    nameNextPage: (address) => address && runtime.pages.remember(tool, address),
  };
}

export function toWorkerTool(tool: Microsoft365Tool, runtime: ToolRuntime): WorkerTool {
  const { name, description, input, run } = tool;
  return {
    name,
    description,
    input,
    info: findMicrosoft365Tool(name),
    run: (value, call) => run(value, createToolCall(runtime, name, call)),
  };
}

export const pageInput = z
  .string()
  .optional()
  .describe('Name of the next page, from the end of the previous result; leave the rest as it was');

export function limitInput(standard: number, max = 100): z.ZodDefault<z.ZodInt> {
  return z.int().min(1).max(max).default(standard);
}

/** Formats a page of a list, with the name of the next one. */
export function formatPage<Item>(
  call: ToolCall,
  { items, next }: GraphPage<Item>,
  format: (item: Item) => string,
  empty = 'Nothing found.',
): string {
  const text = items.length > 0 ? items.map(format).join('\n\n') : empty;
  const page = call.nameNextPage(next);
  return page ? `${text}\n\nThere is more: repeat the call with page "${page}".` : text;
}
