import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { LocalInferenceStateFile } from '../workflow/state-file.ts';

/** Returns the folder with everything that belongs to the model on this device. */
export function getLocalInferenceDirectory(): string {
  return path.join(getDeviceUserDataDir(), 'local-inference');
}

export function createStateFile(directory: string): LocalInferenceStateFile {
  return new LocalInferenceStateFile(path.join(directory, 'workflow.json'));
}
