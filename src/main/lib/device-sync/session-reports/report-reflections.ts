import { connectReflectionReporter } from '#main/lib/memory/reflection/session-report.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { DesktopSessionReporter } from './session-reporter.ts';

/** Reports each tidying of the memory as a session with one turn, until disposed. */
export function reportReflections(reporter: DesktopSessionReporter): Dispose {
  return connectReflectionReporter(async ({ session, turn }) => {
    await reporter.reportSession(session);
    await reporter.reportTurn({ ...turn, prompt: turn.promptPreview });
  });
}
