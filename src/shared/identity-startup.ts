import * as z from 'zod';
import { selectiveJobIdSchema } from './selective-job-id.ts';

/** Relative to the home directory; always hidden, and nothing in it leads elsewhere. */
const directoryNameSchema = z.string().refine((name) => {
  const isPlain = name.startsWith('.') && !/[\0\\]/.test(name);
  return isPlain && name.split('/').every((segment) => !['', '.', '..'].includes(segment));
});

const common = {
  version: z.literal(2),
  sdkDirName: directoryNameSchema,
  deviceSdkDirName: directoryNameSchema.optional(),
};

/**
 * How the data of this launch is laid out: the device's shared directories, or those of one migration job.
 * Decided before anything else starts; pages get it with their first request.
 */
export const localIdentityStartupSchema = z.discriminatedUnion('mode', [
  z.object({ ...common, mode: z.literal('shared'), jobId: z.never().optional() }),
  z.object({ ...common, mode: z.literal('isolated'), jobId: selectiveJobIdSchema }),
]);

export type LocalIdentityStartup = Readonly<z.infer<typeof localIdentityStartupSchema>>;
