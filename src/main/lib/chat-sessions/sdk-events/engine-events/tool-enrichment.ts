import { isRecord } from '#shared/json.ts';

/** Adds the files that an engine reports for a Write or Edit call to its input. */
export function applyEngineAffectedResources(
  toolName: string,
  input: unknown,
  resources: readonly { path: string }[],
): unknown {
  if ((toolName !== 'Write' && toolName !== 'Edit') || !isRecord(input)) return input;
  const own = typeof input.file_path === 'string' ? input.file_path.trim() : '';
  const others = resources.map((resource) => resource.path.trim()).filter((file) => file !== own);
  const paths = [own, ...others].filter(Boolean);
  return {
    ...input,
    ...(!own && paths.length > 0 && { file_path: paths[0] }),
    ...(paths.length > 1 && { file_paths: paths }),
  };
}
