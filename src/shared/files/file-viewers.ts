import * as z from 'zod/mini';

const id = z.string().check(z.minLength(1));

const viewerFields = {
  id,
  title: z.string(),
  /** Maps a language to the viewer's name in it. */
  displayName: z.optional(z.record(z.string(), z.string())),
  extensions: z.array(id),
};

const appViewerFields = {
  ...viewerFields,
  type: z.literal('app'),
  appId: id,
  serverName: id,
  installationId: id,
  installationRevision: id,
  packageRevision: id,
  identityGeneration: z.int().check(z.nonnegative()),
  runtimeRevision: z.optional(z.string()),
  appDisplayName: z.optional(z.record(z.string(), z.string())),
  appTitle: z.optional(z.string()),
  fileLifecycle: z.optional(z.object({ externalOpen: z.string() })),
};

/** A viewer that could open a file: one of ours, or one that an installed application declares. */
export const fileViewerCandidateSchema = z.union([
  z.object({
    ...viewerFields,
    type: z.optional(z.literal('builtin')),
    /** Marks the generic viewer, which gets the files that no other viewer matches. */
    fallback: z.optional(z.boolean()),
  }),
  z.object({
    ...appViewerFields,
    target: z.optional(z.literal('mcp-app')),
    toolName: id,
    uiResourceUri: id,
  }),
  z.object({
    ...appViewerFields,
    target: z.literal('nkapp-view'),
    viewId: id,
    entrypoints: z.array(z.unknown()),
  }),
]);

export type FileViewerCandidate = z.infer<typeof fileViewerCandidateSchema>;
export type AppViewerCandidate = Extract<FileViewerCandidate, { type: 'app' }>;

export interface FileViewerCatalog {
  status: 'pending' | 'ready' | 'unavailable';
  candidates: FileViewerCandidate[];
}

type Choosable = Pick<FileViewerCandidate, 'id' | 'type' | 'extensions'> & { fallback?: boolean };

type ViewerChoice<Candidate> =
  | { type: 'selected'; candidate: Candidate }
  /** The best match comes first. */
  | { type: 'choice'; candidates: Candidate[] }
  | { type: 'unavailable' };

/** Returns the length of the longest declared extension that the name ends with, or zero. */
export function fileViewerMatchScore(file: { name: string }, { extensions }: Choosable): number {
  const name = file.name.toLowerCase();
  const suffixes = extensions.map((extension) => extension.toLowerCase().replace(/^\.?/, '.'));
  return Math.max(0, ...suffixes.map((suffix) => (name.endsWith(suffix) ? suffix.length : 0)));
}

/** Chooses a file's viewer: the selected one, else an application's, else a specific one, else a fallback. */
export function resolveFileViewers<Candidate extends Choosable>(
  file: { name: string },
  candidates: readonly Candidate[],
  selectedViewerId?: string,
): ViewerChoice<Candidate> {
  const scoreOf = (candidate: Candidate): number => fileViewerMatchScore(file, candidate);
  if (selectedViewerId !== undefined) {
    const selected = candidates.find((candidate) => candidate.id === selectedViewerId);
    return choose(selected && (scoreOf(selected) > 0 || isFallback(selected)) ? [selected] : []);
  }
  const matching = candidates
    .filter((candidate) => scoreOf(candidate) > 0)
    .toSorted((a, b) => scoreOf(b) - scoreOf(a));
  const ranks = [
    matching.filter(({ type }) => type === 'app'),
    matching.filter((candidate) => !isFallback(candidate)),
    candidates.filter(isFallback),
  ];
  return choose(ranks.find((rank) => rank.length > 0) ?? []);
}

function isFallback({ type, fallback }: Choosable): boolean {
  return type !== 'app' && fallback === true;
}

function choose<Candidate>(candidates: Candidate[]): ViewerChoice<Candidate> {
  const [candidate] = candidates;
  if (!candidate) return { type: 'unavailable' };
  return candidates.length === 1 ? { type: 'selected', candidate } : { type: 'choice', candidates };
}

/** Returns whether both denote the same viewer installation. An absent candidate is the built-in viewer. */
export function sameFileViewerInstallation(
  a?: FileViewerCandidate,
  b?: FileViewerCandidate,
): boolean {
  return JSON.stringify(installationOf(a)) === JSON.stringify(installationOf(b));
}

function installationOf(viewer: FileViewerCandidate | undefined): unknown[] {
  if (viewer?.type !== 'app') return ['builtin', viewer?.id ?? 'builtin'];
  return [
    viewer.target ?? 'mcp-app',
    viewer.id,
    viewer.target === 'nkapp-view' ? viewer.viewId : [viewer.toolName, viewer.uiResourceUri],
    viewer.appId,
    viewer.serverName,
    viewer.installationId,
    viewer.installationRevision,
    viewer.packageRevision,
    viewer.identityGeneration,
  ];
}
