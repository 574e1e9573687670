import { getMediaStatus, setMediaServer } from '#main/lib/media/media-settings.ts';
import { mediaServerSchema } from '#shared/media-service.ts';
import { identityProcedure, router } from './trpc.ts';

export const mediaProcedures = router({
  getStatus: identityProcedure.query(() => getMediaStatus()),
  setServer: identityProcedure
    .input(mediaServerSchema.nullable())
    .mutation(({ input }) => setMediaServer(input)),
});
