import * as z from 'zod';
import {
  desktopControl,
  getDesktopControlCommand,
} from '#main/lib/app-connectors/desktop-control/start.ts';
import { identityProcedure, router } from './trpc.ts';

/** The interface through which the user's other programs control the application. */
export default router({
  getStatus: identityProcedure.query(() => ({
    ...desktopControl.status,
    command: getDesktopControlCommand(),
  })),
  setEnabled: identityProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(({ input }) => desktopControl.setEnabled(input.isEnabled)),
});
