// Measures a search over ten years of daily notes, and over the same notes after one more was written.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { closeMemoryDbs } from '#main/lib/memory/search/memory-db.ts';
import { MemorySearchService } from '#main/lib/memory/search/memory-search-service.ts';
import { getDailyNotePath } from '#main/lib/memory/tools/daily-notes.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { median, report } from './figures.ts';

const days = 3650;
const runs = 20;
const words =
  '我们 今天 讨论 项目 进度 用户 报告 需要 修改 表格 会议 客户 合同 分析 数据 下周 提交 审批 the report for budget meeting customer revenue quarterly draft slides review with team'.split(
    ' ',
  );
const queries = [
  '绿茶',
  'green tea',
  '用户 报告',
  'quarterly budget for the customer',
  '喝什么茶',
  'Kyoto',
];

function writeNotes(): void {
  mkdirSync(path.dirname(getDailyNotePath('x')), { recursive: true });
  for (let day = 0; day < days; day++) {
    const date = new Date(Date.UTC(2016, 0, 1 + day)).toISOString().slice(0, 10);
    const line = (start: number): string =>
      Array.from(
        { length: 20 },
        (_, index) => words[(start * 7 + index * 11 + day) % words.length],
      ).join(' ');
    const blocks = Array.from(
      { length: 3 },
      (_, chat) =>
        `## Session: ${words[(day + chat) % words.length]}\n${line(chat)}\n${line(chat + day)}`,
    );
    if (day % 900 === 0) blocks.push('用户喜欢喝绿茶, best from Kyoto');
    writeFileSync(getDailyNotePath(date), blocks.join('\n\n'));
  }
}

const directory = mkdtempSync(path.join(realpathSync(tmpdir()), 'nuvikwork-bench-'));
const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
installIdentityStartupRoots(roots, roots);
await runWithTestIdentity(async () => {
  writeNotes();
  const service = MemorySearchService.getInstance();
  const timeOf = async (query: string): Promise<number> => {
    const start = performance.now();
    await service.search(query);
    return performance.now() - start;
  };
  try {
    const first = await timeOf(queries[0]!);
    const times: { query: string; value: number }[] = [];
    for (const query of queries) {
      const samples: number[] = [];
      for (let run = 0; run < runs; run++) samples.push(await timeOf(query));
      times.push({ query, value: median(samples) });
    }
    const slowest = times.toSorted((a, b) => b.value - a.value)[0]!;
    const name = `ten years of daily notes: search, slowest of ${queries.length}`;
    report({ name, value: slowest.value, unit: 'ms', aim: 20 });
    const note = getDailyNotePath('2026-01-01');
    const afterWrite: number[] = [];
    for (let run = 0; run < runs; run++) {
      writeFileSync(note, `Note ${run} about 绿茶`);
      service.markDirty('memory/2026-01-01.md');
      afterWrite.push(await timeOf('绿茶'));
    }
    const changed = 'ten years of daily notes: search after a new note';
    report({ name: changed, value: median(afterWrite), unit: 'ms', aim: 20 });
    report({
      name: 'ten years of daily notes: first search, with indexing',
      value: first,
      unit: 'ms',
    });
    if (process.env.DEBUG) console.log(times);
  } finally {
    closeMemoryDbs();
    rmSync(directory, { recursive: true, force: true });
  }
});
