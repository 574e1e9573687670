import { DataImportDomainError, type DataImportIssue } from '#main/lib/data/imports/import-lock.ts';
import type { ImportFailure, ImportIssueGroup } from '#shared/data-import/import-page.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { errorCode } from '#shared/errors.ts';

const shownIssues = 50;

/** Returns what the page needs to explain a failure. Details that only the log should have are left out. */
export function toImportFailure(error: unknown): ImportFailure {
  return error instanceof DataImportDomainError
    ? describeIssue(error.issue)
    : { code: errorCode(error) ?? 'IMPORT_FAILED' };
}

export function describeIssue({
  code,
  requiredBytes,
  availableBytes,
}: DataImportIssue): ImportFailure {
  const hasFigures = typeof requiredBytes === 'number' && typeof availableBytes === 'number';
  return { code, ...(hasFigures && { requiredBytes, availableBytes }) };
}

/** Groups the issues that have the same text, most frequent first. A page cannot show thousands of them. */
export function groupIssues(issues: readonly ImportItemIssue[]): ImportIssueGroup[] {
  const groups = new Map<ImportItemIssue['code'], ImportIssueGroup>();
  for (const issue of issues) {
    const { code } = issue;
    const group = groups.get(code) ?? { code, count: 0, issues: [] };
    groups.set(code, group);
    group.count += 1;
    if (group.issues.length < shownIssues) group.issues.push(issue);
  }
  return [...groups.values()].toSorted((a, b) => b.count - a.count);
}
