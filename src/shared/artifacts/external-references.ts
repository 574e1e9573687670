import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';

/** Describes an online resource that the user selected in a page for the agent. */
const externalArtifactReferenceSchema = z.object({
  resourceType: z.string().min(1),
  resourceId: z.string().min(1),
  sourceResourceId: z.string().optional(),
  externalOrgId: z.string().optional(),
  targetUrl: z.string().refine(isSafeArtifactLinkUrl),
});

export type ExternalArtifactReference = z.infer<typeof externalArtifactReferenceSchema>;

const resourcesLabel = 'Resources: ';

/** Returns the resources in a prompt's page-context blocks. */
export function extractExternalArtifactReferences(text: string): ExternalArtifactReference[] {
  const blocks = text.split('<nuvikwork-page-context>').slice(1);
  return blocks.flatMap((block) => {
    const end = Math.max(0, block.indexOf('</nuvikwork-page-context>'));
    const line = block
      .slice(0, end)
      .split('\n')
      .find((candidate) => candidate.startsWith(resourcesLabel));
    const resources = parseJson(line?.slice(resourcesLabel.length) ?? '');
    if (!Array.isArray(resources)) return [];
    return resources.flatMap((resource) => {
      const { data } = externalArtifactReferenceSchema.safeParse(resource);
      return data ? [data] : [];
    });
  });
}
