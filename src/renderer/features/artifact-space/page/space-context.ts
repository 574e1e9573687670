import { createContext, use } from 'react';
import type { ArtifactSpaceAPI } from './space-api.ts';

export const ArtifactSpaceContext = createContext<ArtifactSpaceAPI | undefined>(undefined);

export function useArtifactSpace(): ArtifactSpaceAPI {
  const api = use(ArtifactSpaceContext);
  if (!api) throw new Error('This component must be rendered inside the artifact space');
  return api;
}
