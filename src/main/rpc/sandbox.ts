import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { findHostRuntimeInitialization } from '#main/lib/host-tools/runtimes/initialization.ts';
import {
  getSandboxEnablement,
  onSandboxNoticeChanged,
  readSandboxStatus,
  sandboxNoticeSetting,
} from '#main/lib/host-tools/sandbox/enablement/enablement.ts';
import {
  listHostPrograms,
  pickHostProgram,
} from '#main/lib/host-tools/sandbox/host-programs/host-programs.ts';
import { hostProgramSettings } from '#main/lib/host-tools/sandbox/host-programs/preferences.ts';
import { saveOverrideSchema } from '#main/lib/host-tools/sandbox/network/local-overrides.ts';
import { getLocalOverrides } from '#main/lib/host-tools/sandbox/network/network.ts';
import { vzxService } from '#main/lib/host-tools/shell/sandbox-service.ts';
import { updateSecurityCenterSettings } from '#main/lib/security/security-settings.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { identityProcedure, router } from './trpc.ts';

const longestStartMs = 10_000;
const switchSchema = z.object({ enabled: z.boolean() });

export const sandboxProcedures = router({
  getStatus: identityProcedure.query(async () => {
    // The page may ask before the sandbox has started.
    await waitAtMost(longestStartMs, vzxService.registered);
    return readSandboxStatus();
  }),
  /** Resolves with `success` false, and changes nothing, if the sandbox cannot run or is managed. */
  setEnabled: identityProcedure.input(switchSchema).mutation(({ input }) =>
    getSandboxEnablement().setSandboxExecutionEnabledByUser(input.enabled, {
      allowElevation: true,
    }),
  ),
  /** Yields once for each time that the application has switched the sandbox on, until the notice is dismissed. */
  enabledNotices: identityProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream<void>(onSandboxNoticeChanged, signal);
    if (getSetting(sandboxNoticeSetting)) yield;
    for await (const _change of changes) yield;
  }),
  dismissEnabledNotice: identityProcedure.mutation(() => setSetting(sandboxNoticeSetting, false)),
  dismissElevationPrompt: identityProcedure.mutation(() =>
    getSandboxEnablement().dismissElevationPrompt(),
  ),
  setStrictReadControl: identityProcedure
    .input(switchSchema)
    .mutation(({ input }) => updateSecurityCenterSettings({ vzxStrictReadControl: input.enabled })),

  /** Returns null where the application supplies no runtimes. */
  getHostRuntimeStatus: identityProcedure.query(
    () => findHostRuntimeInitialization()?.getHostRuntimeInitializationStatus() ?? null,
  ),
  retryHostRuntimes: identityProcedure.mutation(
    () => findHostRuntimeInitialization()?.retryHostRuntimePreparation() ?? null,
  ),

  /** Returns null where no program can be routed out of the sandbox. */
  listHostPrograms: identityProcedure.query(() => listHostPrograms()),
  setHostProgramRouting: identityProcedure
    .input(switchSchema)
    .mutation(({ input }) => hostProgramSettings.update(() => input)),
  /** Starts over with unreadable preferences. */
  resetHostPrograms: identityProcedure.mutation(() => hostProgramSettings.reset()),
  addHostProgram: identityProcedure.mutation(() => pickHostProgram()),
  setHostProgramEnabled: identityProcedure
    .input(switchSchema.extend({ id: z.string() }))
    .mutation(({ input }) => hostProgramSettings.setEntryEnabled(input.id, input.enabled)),
  removeHostProgram: identityProcedure.input(z.object({ id: z.string() })).mutation(({ input }) =>
    hostProgramSettings.update(({ entries }) => ({
      entries: entries.filter(({ id }) => id !== input.id),
    })),
  ),

  /** Returns the scope that `saveLocalOverride` expects. Both serve developers who debug the domain policy. */
  getLocalOverrideScope: identityProcedure.query(
    () => getLocalOverrides().getScope(true)?.id ?? null,
  ),
  saveLocalOverride: identityProcedure
    .input(saveOverrideSchema)
    .mutation(({ input }) => getLocalOverrides().saveLocalMirtOverride(input)),
});
