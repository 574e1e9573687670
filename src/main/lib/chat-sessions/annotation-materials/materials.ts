import { constants } from 'node:buffer';
import { realpath } from 'node:fs/promises';
import { detectImageFormat } from '#main/lib/files/images/image-attachment.ts';
import type { AnnotationInput } from '#shared/messages/annotations/input.ts';
import {
  freezeWorkspaceInputResource,
  INPUT_DIRECTORIES,
  readFileVersion,
} from './input-snapshots.ts';

export type AnnotationMaterial = AnnotationInput['materials'][number];

export interface MaterialImage {
  id: string;
  image: { base64Data: string; mediaType: string; filename?: string; filePath: string };
}

export interface MaterialContext {
  cwd: string;
  assertActive: () => void;
}

/** Returns whether the material is an SVG, which models read as text. */
export function isSvg({ mediaType }: AnnotationMaterial): boolean {
  return mediaType === 'image/svg+xml';
}

/** Returns the materials, each readable in the working directory in the version that the user annotated. */
export async function prepareAnnotationExecutionMaterials(
  materials: readonly AnnotationMaterial[],
  context: MaterialContext,
): Promise<AnnotationMaterial[]> {
  const { cwd, assertActive } = context;
  await verifyAnnotationMaterials(materials, context);
  if (materials.length === 0) return [];
  const workspaceRoot = await realpath(cwd);
  assertActive();
  const prepared: AnnotationMaterial[] = [];
  for (const material of materials) {
    const isInside = material.workspaceRoot === workspaceRoot;
    prepared.push(isInside ? material : await freeze(material, workspaceRoot, context));
  }
  await verifyAnnotationMaterials(prepared, context);
  return prepared;
}

export async function loadAnnotationMaterialImages(
  materials: readonly AnnotationMaterial[],
  context: MaterialContext,
): Promise<MaterialImage[]> {
  await verifyAnnotationMaterials(materials, context);
  const images: MaterialImage[] = [];
  for (const material of materials) {
    if (material.type !== 'image' || isSvg(material)) continue;
    const { id, sizeBytes, mediaType, filename, filePath } = material;
    context.assertActive();
    const textLength = 4 * Math.ceil(sizeBytes / 3);
    if (sizeBytes > constants.MAX_LENGTH || textLength > constants.MAX_STRING_LENGTH) {
      throw new Error('Annotation image exceeds runtime capacity');
    }
    const bytes = await readFileVersion(material);
    context.assertActive();
    if (detectImageFormat(bytes).mediaType !== mediaType) {
      throw new Error('Annotation image format changed');
    }
    const base64Data = bytes.toString('base64');
    images.push({ id, image: { base64Data, mediaType, filename, filePath } });
  }
  return images;
}

async function verifyAnnotationMaterials(
  materials: readonly AnnotationMaterial[],
  { assertActive }: MaterialContext,
): Promise<void> {
  assertActive();
  for (const material of materials) {
    await readFileVersion(material);
    assertActive();
  }
}

async function freeze(
  material: AnnotationMaterial,
  workspaceRoot: string,
  { assertActive }: MaterialContext,
): Promise<AnnotationMaterial> {
  const request = { assertActive, workspaceRoot, directory: INPUT_DIRECTORIES[material.type] };
  const copy = await freezeWorkspaceInputResource(material, request);
  const isSame =
    copy.fileVersion === material.fileVersion.toLowerCase() &&
    copy.sizeBytes === material.sizeBytes;
  if (!isSame) throw new Error('Annotation execution material changed');
  return { ...material, ...copy };
}
