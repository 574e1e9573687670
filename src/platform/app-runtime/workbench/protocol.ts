import * as z from 'zod';

/** What the main process and the process of a workbench package exchange. The main process trusts none of it. */

const name = z.string().min(1).max(128);
const text = z.string().max(64 * 1024);
const record = z.record(z.string(), z.unknown());
const list = <Item extends z.ZodType>(item: Item) => z.array(item).max(256);

/** What the code of a package has registered. */
export const workbenchOfferSchema = z.object({
  tools: list(
    z.object({
      name,
      title: text.optional(),
      description: text.optional(),
      inputSchema: z.looseObject({ type: z.literal('object') }),
      annotations: record.optional(),
      _meta: record.optional(),
    }),
  ),
  resources: list(
    z.object({
      uri: z.string().startsWith('ui://').max(1024),
      /** Resources with a title are views that the user can open beside a conversation. */
      title: z.string().trim().min(1).max(200).optional(),
      mimeType: name.optional(),
      /** The file of the package that holds the resource. Without it, the code of the package provides the text. */
      file: z.string().max(1024).optional(),
    }),
  ),
  hooks: list(
    z.object({
      event: name,
      matcher: z.string().max(1024).optional(),
      timeout: z.number().positive().optional(),
      callbackCount: z.number().int().min(0).max(16),
    }),
  ),
  origins: list(z.string().max(2048)),
  takesMessages: z.boolean(),
});

export type WorkbenchOffer = z.infer<typeof workbenchOfferSchema>;

/** The requests that the main process sends. */
export interface WorkbenchRequests {
  /** Runs `ensureRuntime` of the package, and answers with a `WorkbenchOffer`. */
  'runtime.ensure': null;
  'runtime.teardown': null;
  /** Answers with what the tool has returned, in the form of an MCP result. */
  'tools.call': {
    callId: string;
    name: string;
    input: Record<string, unknown>;
    cwd?: string;
    toolUseId?: string;
    subChatId?: string;
  };
  'resources.read': { uri: string };
  /** `hook` and `callback` count from 0, in the order of registration. */
  'hooks.run': {
    callId: string;
    hook: number;
    callback: number;
    input: unknown;
    toolUseId?: string;
    subChatId: string;
  };
  'views.message': {
    sessionId: string;
    type: string;
    data: unknown;
    sourceId: string;
    context: unknown;
  };
  'calls.cancel': { callId: string; reason?: string };
}
