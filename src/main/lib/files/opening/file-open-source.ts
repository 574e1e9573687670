import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';

type FileOpenResourceErrorCode =
  | 'SOURCE_INVALID'
  | 'NOT_SUPPORTED'
  | 'FILE_CHANGED'
  | 'FILE_TOO_LARGE'
  | 'INVALID_BINDING'
  | 'INVALID_REQUEST';

/** Tells an application's viewer why it cannot have a file. */
export class FileOpenResourceError extends CodedError {
  constructor(code: FileOpenResourceErrorCode, message: string) {
    super(code, { message });
  }
}

const id = z.string().min(1);

function operation<Operation>() {
  return z.custom<Operation>((value) => typeof value === 'function');
}

const artifactSourceSchema = z.object({
  kind: z.literal('artifact'),
  resourceId: id,
  filePath: z.string(),
  /** Returns the file's real path, or throws if access is refused. */
  authorize: operation<() => Promise<string>>(),
  assertCurrent: operation<() => void>(),
});

const chatSourceSchema = z.object({
  chatId: id,
  subChatId: id,
  executionEnv: z.enum(['local', 'vm', 'vzx']),
  assertExecutionEnvironmentCurrent: operation<() => void>().optional(),
});

/** Says who asks to open a file. */
export const fileOpenSourceSchema = z.union([artifactSourceSchema, chatSourceSchema]);

/** Says which view asks to open a file. */
export const fileOpenScopeSchema = z.object({
  operationId: id,
  appId: id,
  installationId: id,
  packageRevision: id,
  presentationGeneration: id,
  windowId: z.int(),
});

export type ChatSource = z.infer<typeof chatSourceSchema>;
export type FileOpenSource = z.infer<typeof fileOpenSourceSchema>;
export type FileOpenScope = z.infer<typeof fileOpenScopeSchema>;

export interface CloudSource {
  cloud: Record<string, unknown>;
  assertCurrent: () => void;
}

export function assertSourceCurrent(source: FileOpenSource | CloudSource): void {
  if ('assertCurrent' in source) source.assertCurrent();
  else source.assertExecutionEnvironmentCurrent?.();
}
