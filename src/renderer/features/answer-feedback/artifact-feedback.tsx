import type { SlotProps } from '#renderer/platform/workbench/contributions.ts';
import { Opinion } from './opinion.tsx';

/** The buttons on a file or link with which users say what they think of it, whatever they think of the answer. */
export default function ArtifactFeedback({
  answer,
  artifact,
  artifactName,
}: SlotProps['product-actions']) {
  return <Opinion subject={{ ...answer, artifact }} scene="RESULT" artifactName={artifactName} />;
}
