import path from 'node:path';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** The files that run for minutes. */
const slowest = [
  'e2e/updates.e2e.ts',
  'e2e/agent-journeys.e2e.ts',
  'e2e/tool-journeys.e2e.ts',
  'e2e/windows.e2e.ts',
  'e2e/short-journeys.e2e.ts',
  'e2e/page-journeys.e2e.ts',
  'e2e/file-journeys.e2e.ts',
  'e2e/extension-journeys.e2e.ts',
  'e2e/recovery-journeys.e2e.ts',
  'e2e/screen-journeys.e2e.ts',
  'e2e/screens.e2e.ts',
  'e2e/memory-journeys.e2e.ts',
  'e2e/engine-guards.e2e.ts',
  'e2e/channel-journeys.e2e.ts',
  'e2e/conversation-journeys.e2e.ts',
  'e2e/setting-journeys.e2e.ts',
  'e2e/applications.e2e.ts',
  'e2e/viewers.e2e.ts',
  'e2e/torture.e2e.ts',
  'e2e/background-window.e2e.ts',
  'e2e/sandbox.e2e.ts',
  'e2e/neighbour.e2e.ts',
  'e2e/engine-processes.e2e.ts',
  'e2e/phone.e2e.ts',
  'e2e/start.e2e.ts',
  'src/main/lib/chat-sessions/engine-turns/engine-turns.test.ts',
  'src/main/lib/host-tools/sandbox/linux/escapes.test.ts',
  'src/main/lib/agent-engines/acp/real-engines.test.ts',
  'scripts/packaging/packaging.test.ts',
  'src/office/scripts.test.ts',
];

/**
 * Starts the slowest files of each project first. One that started last would run alone, while the other workers have
 * nothing to do. Projects follow each other, because a worker ends when the next file belongs to another one.
 */
export class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ project, moduleId }: TestSpecification): number => {
      const index = slowest.indexOf(path.relative(project.config.root, moduleId));
      return index === -1 ? slowest.length : index;
    };
    return (await super.sort(files)).toSorted(
      (first, second) =>
        first.project.name.localeCompare(second.project.name) || rank(first) - rank(second),
    );
  }
}
