import { errorName } from '#shared/errors.ts';

interface ClosePreparation {
  commit(): Promise<string>;
  abort(): void;
  isCommitted(): boolean;
}

interface Detail {
  close(reason: 'replace'): Promise<void>;
  /** Closes the detail view without saving. It is absent if that is not possible. */
  discard?: () => Promise<void>;
  prepareNavigationClose?: () => Promise<ClosePreparation>;
}

interface Recovery {
  isCurrent: () => boolean;
  /** Asks the user what to do about a failed close. */
  confirm: (error: unknown) => Promise<'retry' | 'discard' | 'cancel'>;
  track: (event: 'ARTIFACT_SPACE_RESULT', fields: Record<string, string>) => void;
}

/** Runs `attempt`. After a failure, the user can retry, discard the changes, or cancel. */
export async function recoverDetailClose<Result>(
  detail: Pick<Detail, 'discard'>,
  attempt: () => Promise<Result>,
  discardAttempt: () => Promise<Result>,
  recovery: Recovery,
  stage: string,
): Promise<Result> {
  const { isCurrent, confirm } = recovery;
  const report = (result: string): void =>
    reportResult(recovery, { action: 'close', stage, result });
  let next = attempt;
  for (let hasFailed = false; isCurrent(); hasFailed = true) {
    try {
      const result = await next();
      if (hasFailed) report('success');
      return result;
    } catch (error) {
      if (!isCurrent() || errorName(error) === 'AbortError' || !detail.discard) throw error;
      report('failed');
      const answer = await confirm(error);
      if (!isCurrent() || answer === 'cancel') {
        report('cancelled');
        throw cancellation();
      }
      if (answer === 'discard') next = discardAttempt;
    }
  }
  throw cancellation();
}

/** Prepares closing the detail view before a navigation, which then commits or aborts it. */
export function prepareDetailNavigationClose(
  detail: Detail,
  recovery: Recovery,
): Promise<ClosePreparation> {
  const prepare = async () =>
    detail.prepareNavigationClose?.() ?? releaseOnCommit(() => detail.close('replace'));
  const discard = async (): Promise<void> => {
    if (!recovery.isCurrent()) throw cancellation();
    let result = 'failed';
    try {
      await detail.discard?.();
      result = 'success';
    } finally {
      reportResult(recovery, { action: 'discard', stage: 'release', result });
    }
  };
  return recoverDetailClose(
    detail,
    prepare,
    async () => releaseOnCommit(discard),
    recovery,
    'prepare',
  );
}

function releaseOnCommit(release: () => Promise<void>): ClosePreparation {
  let isCommitted = false;
  return {
    async commit() {
      await release();
      isCommitted = true;
      return 'released';
    },
    // Nothing has happened before the commit, so there is nothing to undo.
    abort: () => {},
    isCommitted: () => isCommitted,
  };
}

function reportResult({ track }: Recovery, fields: Record<string, string>): void {
  track('ARTIFACT_SPACE_RESULT', { entry: 'detail_close_recovery', ...fields });
}

function cancellation(): Error {
  return new DOMException('Closing the detail view was cancelled', 'AbortError');
}
