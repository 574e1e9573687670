import * as z from 'zod';
import { selectiveJobIdSchema } from './selective-job-id.ts';

/** A hidden directory name, relative to the home directory, that cannot point outside it. */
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
 * Says whether this launch uses the device's shared directories or those of one migration job. It is fixed
 * before the main module loads.
 */
export const localIdentityStartupSchema = z.discriminatedUnion('mode', [
  z.object({ ...common, mode: z.literal('shared'), jobId: z.never().optional() }),
  z.object({ ...common, mode: z.literal('isolated'), jobId: selectiveJobIdSchema }),
]);

export type LocalIdentityStartup = Readonly<z.infer<typeof localIdentityStartupSchema>>;
