import { toInertJson } from '#shared/messages/annotations/compile.ts';
import type { AnnotationInput } from '#shared/messages/annotations/input.ts';
import { buildMainSessionPromptFromParts } from './prompt-from-parts.ts';
import {
  type AnnotationMaterial,
  isSvg,
  type MaterialImage,
} from '../annotation-materials/materials.ts';

export interface AnnotationExecution {
  input: Pick<AnnotationInput, 'projection' | 'materialKeys'>;
  materials: readonly AnnotationMaterial[];
  images: readonly MaterialImage[];
  /** Describes the message's other attachments. */
  sessionContentText?: string;
}

/** Says where the model finds a material: in a file, or among the images of the turn. */
interface MaterialBinding {
  filePath?: string;
  label?: string;
  imageIndex?: number;
}

type Bindings = ReadonlyMap<string, MaterialBinding>;
type StructuredProjection = Extract<AnnotationInput['projection'], { mode: 'structured' }>;

const svgNote = 'SVG source, to be read as text';

/** Returns the bindings by material id. `overrides` is indexed by an image's position in the turn. */
export function getAnnotationMaterialBindings(
  { input: { projection, materialKeys }, materials, images }: AnnotationExecution,
  firstImageIndex: number,
  overrides: Readonly<Record<number, MaterialBinding>> = {},
): Bindings {
  const labelled = projection.mode === 'structured' ? projection.value.materials : [];
  const bindings = new Map<string, MaterialBinding>();
  for (const material of materials) {
    const { id, filePath } = material;
    if (!materialKeys.includes(id)) continue;
    const label = labelled.find((other) => other.id === id)?.label ?? 'Attachment';
    bindings.set(id, { filePath, ...(isSvg(material) && { label: `${label} (${svgNote})` }) });
  }
  images.forEach(({ id }, position) => {
    const imageIndex = firstImageIndex + position;
    bindings.set(id, overrides[imageIndex] ?? { imageIndex });
  });
  return bindings;
}

/** Returns the text that the model reads for an annotated request. */
export function renderAnnotationExecution(
  { input: { projection }, materials, sessionContentText }: AnnotationExecution,
  bindings: Bindings,
): string {
  const pieces =
    projection.mode === 'structured'
      ? renderAnnotationProjection(projection, bindings)
      : [projection.text, ...materials.map((item, index) => describe(item, index, bindings))];
  return [...pieces, sessionContentText].filter(Boolean).join('\n\n');
}

function renderAnnotationProjection(
  { bodyParts, value }: StructuredProjection,
  bindings: Bindings,
): string[] {
  const materials = value.materials.map((item) => ({ ...item, ...bindings.get(item.id) }));
  return [buildMainSessionPromptFromParts('', bodyParts), toInertJson({ ...value, materials })];
}

function describe(material: AnnotationMaterial, index: number, bindings: Bindings): string {
  const { imageIndex, filePath = material.filePath } = bindings.get(material.id) ?? {};
  const kind = isSvg(material) ? svgNote : material.type;
  const place =
    imageIndex === undefined ? `at ${filePath}` : `number ${imageIndex + 1} of this message`;
  return `Attachment ${index + 1}: ${kind}, ${place}`;
}
