import path from 'node:path';

export function buildWorkspaceContextLines({
  workspaceModeId,
  outputDirectory,
  cwd,
}: {
  workspaceModeId?: string;
  outputDirectory?: string;
  cwd: string;
}): string[] {
  return [
    ...(workspaceModeId ? [`- Workspace mode: ${workspaceModeId}`] : []),
    `- Workspace folder for user-visible outputs: ${outputDirectory || path.join(cwd, 'outputs')}`,
    '- Final deliverables: save user-requested final files and directories in the workspace output folder above; keep intermediate and working files outside it',
    '- Artifact publication: show the final files with `nuvikwork_file_present_files`; do not claim that they were shown until that call succeeds',
  ];
}

export function buildExternalFileDeliveryGuidance(): string {
  return `<external_file_delivery>
If a requested final file was created or modified in this turn outside the workspace output folder, keep the original in place and create a delivery copy in the workspace output folder before calling \`nuvikwork_file_present_files\` with the copy.
Use an unused destination path. If the same name already exists, choose a new name instead of overwriting it. Do not copy external files that were only read or referenced.
Do not bypass denied access or repeatedly retry a failed copy. Preserve the original and report the delivery limitation if the copy cannot be created.
</external_file_delivery>`;
}
