import * as z from 'zod';

export const UpdaterMode = {
  DirectInstall: 'direct_install',
  DirectInstallDelta: 'direct_install_delta',
  DirectInstallFinalize: 'direct_install_finalize',
  DirectInstallFinalizeStagedOnly: 'direct_install_finalize_staged_only',
} as const;

/** What the application passes to the updater, as JSON in its only argument. */
export const updaterConfigurationSchema = z.object({
  current_version: z.string(),
  is_overseas: z.boolean(),
  install_root: z.string().min(1),
  mode: z.enum(UpdaterMode),
  direct_install_url: z.string().optional(),
  direct_install_version: z.string().optional(),
  direct_install_size: z.number().optional(),
  direct_install_sha512: z.string().optional(),
  direct_install_md5: z.string().optional(),
  delta_install_url: z.string().optional(),
  delta_install_sha512: z.string().optional(),
  delta_from_version: z.string().optional(),
  /** Allows a version that is older than the running one. */
  is_rollback: z.boolean().optional(),
  /** The attempt that the updater answers with a completion marker. */
  attempt_id: z.string().optional(),
  release_line: z.string().optional(),
  completion_marker_path: z.string().optional(),
});
export type UpdaterConfiguration = z.infer<typeof updaterConfigurationSchema>;

/** The lines of JSON that the updater writes to its standard output. */
export const updaterReportSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('progress'),
    phase: z.enum(['delta', 'full', 'installing']),
    transferred: z.number(),
    total: z.number(),
  }),
  /** The delta could not be used, and the full package follows. */
  z.object({ type: z.literal('fallback'), reason: z.string() }),
  z.object({ type: z.literal('installed'), version: z.string() }),
  z.object({ type: z.literal('failed'), message: z.string() }),
]);
export type UpdaterReport = z.infer<typeof updaterReportSchema>;
