import * as z from 'zod';
import { cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { cloudScopeSchema } from '#shared/cloud-tasks/cloud-scope.ts';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';
import { getCloudAdmission, openCloudInitialization } from '../admission/cloud-admission.ts';
import {
  captureCloudSidebarArtifact,
  restoreCloudSidebarArtifact,
  sidebarFileSchema,
} from '../admission/side-artifacts.ts';
import { getCloudTasks } from '../service/start.ts';
import { windowProcedure } from '../service/window-binding.ts';
import { getCloudConnectors } from './start.ts';

const scoped = z.strictObject({ scope: cloudScopeSchema });
const onTask = scoped.extend({ taskId: cloudIdSchema });
const onConnector = scoped.extend({ connectorId: hubResourceIdSchema });

/** What a task in the background can be given, and what a window keeps of it. */
export const resourceProcedures = {
  /** Lists the skills, expert kits and connectors that a message can mention. */
  resources: windowProcedure
    .input(scoped)
    .query(({ ctx, input }) => getCloudConnectors().list(ctx.owner, input.scope)),

  setConnectorInstalled: windowProcedure
    .input(onConnector.extend({ installed: z.boolean() }))
    .mutation(({ ctx, input }) => getCloudConnectors().setInstalled(ctx.owner, input)),

  setConnectorEnabled: windowProcedure
    .input(onConnector.extend({ enabled: z.boolean() }))
    .mutation(({ ctx, input }) => getCloudConnectors().setEnabled(ctx.owner, input)),

  /** Asks whether the user's organisation admits them. */
  checkAdmission: windowProcedure
    .input(scoped)
    .mutation(({ ctx, input }) => getCloudAdmission().check(ctx.owner, input.scope)),

  /** Opens the page in the browser on which an account is prepared. */
  openInitialization: windowProcedure
    .input(scoped)
    .mutation(({ input }) => openCloudInitialization(input.scope)),

  /** Returns what a tab has to store to show a file of the task again after a restart. */
  captureSideArtifact: windowProcedure
    .input(onTask.extend({ resourceId: cloudIdSchema }))
    .query(({ ctx, input }) => captureCloudSidebarArtifact(getCloudTasks(), ctx.owner, input)),

  /** Returns a copy of a tab's file that viewers can show. */
  restoreSideArtifact: windowProcedure
    .input(onTask.extend({ file: sidebarFileSchema }))
    .mutation(({ ctx, input }) => restoreCloudSidebarArtifact(getCloudTasks(), ctx.owner, input)),
};
