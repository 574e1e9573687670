import {
  type AnnotationInput,
  chosenMaterialPaths,
  isReplacedByProjection,
} from '#shared/messages/annotations/input.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { readAttachedImages } from './attached-images.ts';
import type { ManagedUploads } from './managed-image.ts';
import { buildMainSessionPromptFromParts } from './prompt-from-parts.ts';
import { getAnnotationMaterialBindings, renderAnnotationExecution } from './execution-text.ts';
import {
  loadAnnotationMaterialImages,
  type MaterialContext,
  prepareAnnotationExecutionMaterials,
} from '../annotation-materials/materials.ts';

/** Returns the text and images of a turn whose request is an approved annotation input. */
export async function buildAnnotatedRequest(
  input: AnnotationInput,
  parts: readonly UserMessagePart[],
  context: MaterialContext & { uploads: ManagedUploads },
): Promise<{ prompt: string; images: ContentBlock[] }> {
  const chosen = input.materials.filter(({ id }) => input.materialKeys.includes(id));
  const materials = await prepareAnnotationExecutionMaterials(chosen, context);
  const loaded = await loadAnnotationMaterialImages(materials, context);
  const others = parts.filter(
    (part) => !isReplacedByProjection(part, input.projection) && !isMaterial(part, input),
  );
  const images = await readAttachedImages(
    [...others, ...loaded.map(({ image }) => ({ type: 'data-image' as const, data: image }))],
    context.uploads,
  );
  const sessionContentText = buildMainSessionPromptFromParts('', others, { annotationInput: true });
  const execution = { input, materials, images: loaded, sessionContentText };
  const bindings = getAnnotationMaterialBindings(execution, images.length - loaded.length);
  return { prompt: renderAnnotationExecution(execution, bindings), images };
}

function isMaterial(part: UserMessagePart, input: AnnotationInput): boolean {
  const isAttachment = part.type === 'data-image' || part.type === 'data-file';
  return isAttachment && chosenMaterialPaths(input).includes(part.data.filePath ?? '');
}
