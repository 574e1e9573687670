import { cutText } from '#shared/cut-text.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { ApprovalDescription, ShownApproval } from './interactions.ts';

/** A website's name may have 253 characters, and its end matters most. */
const maxTitleLength = 300;
/** About two lines in the window. */
const maxReasonLength = 140;
const maxWarningLength = 400;
/** Longer runs could move what follows out of sight. Deeply indented code has fewer. */
const wideGap = /[^\S\n]{40,}/g;
const maxBlankLines = 2;

/**
 * Prepares a description for the eyes of the user, once for all surfaces: hidden characters and large gaps are shown as
 * what they are, and whatever the agent says about its request is short.
 */
export function showApproval(description: ApprovalDescription, t: PageTranslator): ShownApproval {
  const { title, subject, form, details, summary, reason, warning, requester, taskCoverage } =
    description;
  return {
    ...description,
    title: cutLine(title, maxTitleLength),
    subject: showGaps(escapeHidden(subject.replaceAll('\r\n', '\n')), form === 'change', t),
    details: details
      ?.map(({ name, value }) => ({ name: showLine(name), value: showLine(value) }))
      // A long list of recipients must not push the attachments out of sight.
      .toSorted((one, other) => Number(isLong(one.value)) - Number(isLong(other.value))),
    summary: summary && showLine(summary),
    reason: reason && cutLine(reason, maxReasonLength),
    warning: warning && cutLine(warning, maxWarningLength),
    requester: requester && cutLine(requester, maxReasonLength),
    taskCoverage: taskCoverage && showLine(taskCoverage),
    isShown: true,
  };
}

function isLong(value: string): boolean {
  return value.length > 200;
}

/** Returns whether a card shows the whole subject without scrolling. */
export function fitsCard(subject: string): boolean {
  return subject.length <= 300 && subject.split('\n').length <= 5;
}

/** Returns the text on one line, with a mark where the rest is left out. */
export function cutLine(text: string, length: number): string {
  const line = showLine(text);
  return line.length > length ? `${cutText(line, length)}…` : line;
}

/** Returns the text on one line, in which nothing is hidden. */
export function showLine(text: string): string {
  return escapeHidden(text).replaceAll(/\s+/g, ' ').trim();
}

/** Returns everything below the subject as lines of text, for surfaces without a layout of their own. */
export function listNotes(approval: ShownApproval, t: PageTranslator): string {
  const { details = [], summary, reason, warning, requester } = approval;
  return [
    ...details.map(({ name, value }) => (name ? `${name}: ${value}` : value)),
    summary,
    reason && t('interaction.reason', { reason }),
    requester,
    warning && `⚠ ${warning}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** In a change, each line begins with a mark, which says nothing about whether the line is blank. */
function showGaps(text: string, hasMarks: boolean, t: PageTranslator): string {
  const lines: string[] = [];
  let blank: string[] = [];
  const endRun = (): void => {
    const count = blank.length;
    const mark = hasMarks ? (blank[0]?.charAt(0) ?? '') : '';
    const isLong = count > maxBlankLines;
    lines.push(...(isLong ? [`${mark}⟨${t('interaction.blankLines', { count })}⟩`] : blank));
    blank = [];
  };
  for (const line of text.split('\n')) {
    const isBlank = line.slice(hasMarks ? 1 : 0).trim() === '';
    if (!isBlank || (hasMarks && blank[0]?.charAt(0) !== line.charAt(0))) endRun();
    if (isBlank) blank.push(line);
    else
      lines.push(
        line.replaceAll(wideGap, ({ length }) => `⟨${t('interaction.spaces', { count: length })}⟩`),
      );
  }
  endRun();
  return lines.join('\n');
}
