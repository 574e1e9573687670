import * as z from 'zod';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  legacyReadyRequestSchema,
  selectiveRequestSchema,
} from '#shared/data-import/selective-requests.ts';
import {
  SELECTIVE_LEGACY_READY_CHANNEL,
  SELECTIVE_MIGRATION_REQUEST,
} from '#shared/desktop-api/channels.ts';

/** Answers what pages ask about the data that all accounts of the computer once shared. */
export function registerOldDataHandlers(): void {
  desktopApiIpc.handle(
    SELECTIVE_MIGRATION_REQUEST,
    z.tuple([selectiveRequestSchema]),
    async (from, request) =>
      (await import('#main/lib/selective-migration/request-channel.ts')).selectiveRequests.answer(
        from,
        request,
      ),
  );
  desktopApiIpc.handle(
    SELECTIVE_LEGACY_READY_CHANNEL,
    z.tuple([legacyReadyRequestSchema]),
    async (from, request) =>
      (await import('#main/lib/selective-migration/legacy-readiness.ts')).answerLegacyReadiness(
        from,
        request,
      ),
  );
}
