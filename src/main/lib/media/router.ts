import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { mediaServerSchema } from '#shared/media-service.ts';
import { getMediaStatus, setMediaServer } from './media-settings.ts';

export const mediaProcedures = router({
  getStatus: identityProcedure.query(() => getMediaStatus()),
  setServer: identityProcedure
    .input(mediaServerSchema.nullable())
    .mutation(({ input }) => setMediaServer(input)),
});
