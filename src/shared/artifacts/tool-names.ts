/** These tools present files to the user. */
const presentTools = new Set(['nuvikwork_file_present_files']);

/** Strips the server prefix or part-type prefix from a tool name. */
export function baseToolName(name: string): string {
  return (
    name
      .replace(/^tool-/, '')
      .split('__')
      .at(-1) ?? name
  );
}

export function isPresentArtifactTool(name: string): boolean {
  return presentTools.has(baseToolName(name));
}
