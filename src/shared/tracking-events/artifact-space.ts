import * as z from 'zod';

export const ARTIFACT_SPACE_EVENTS = {
  ARTIFACT_SPACE_RESULT: 'artifact_space_result',
  ARTIFACT_SPACE_UPLOAD_RESULT: 'artifact_space_upload_result',
  ARTIFACT_SPACE_DOWNLOAD_CLK: 'artifact_space_download_clk',
  ARTIFACT_SPACE_CREATE_CLK: 'artifact_space_create_clk',
  ARTIFACT_SPACE_BATCH_CLK: 'artifact_space_batch_clk',
} as const;

export const artifactSpaceEventSchema = z.object({
  event_type: z.enum(ARTIFACT_SPACE_EVENTS),
  properties: z.record(z.string().max(40), z.union([z.string().max(256), z.number()]).optional()),
});

export type ArtifactSpaceEventFields = z.infer<typeof artifactSpaceEventSchema>['properties'];
