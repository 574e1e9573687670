/** Tools whose purpose is to put files in front of the user. */
const presentTools = new Set(['nuvikwork_file_present_files']);

/** The tool's own name, of its name with the server that offers it or of the type of its part. */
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
