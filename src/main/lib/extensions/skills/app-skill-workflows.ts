import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';

const appWorkflowFiles = [
  'flows/nk-pages/WORKFLOW.md',
  'flows/ruzidedid-app/WORKFLOW.md',
  'flows/ruzidedid-app/references/app-builder.md',
  'flows/ruzidedid-app/references/app-ask.md',
];

/** Returns whether the directory holds every workflow with which "nk-app" replaces the legacy skills. */
export async function hasAppSkillWorkflows(directory: string): Promise<boolean> {
  try {
    for (const name of appWorkflowFiles) {
      const file = path.join(directory, name);
      if (!(await lstat(file)).isFile() || !(await readFile(file, 'utf8')).trim()) return false;
    }
    return true;
  } catch {
    return false;
  }
}
