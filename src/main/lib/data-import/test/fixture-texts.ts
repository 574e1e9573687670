export interface FixtureOptions {
  sessions?: number;
  /** The number of messages in each session. */
  messages?: number;
  /** Makes each message longer by this much. */
  messageBytes?: number;
  /** Adds a damaged item of each kind. */
  damage?: boolean;
  seed?: number;
}

/** Returns a repeatable generator of numbers below 1. */
export function seeded(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d_2b_79_f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** A title, a question and an answer each. */
export const topics: readonly (readonly [title: string, question: string, answer: string])[] = [
  [
    '季度销售复盘',
    '请把三个区域的销售额合并成一张表，并说明差异最大的原因。',
    '已合并。华东同比增长 18%，主要来自续约。',
  ],
  [
    'Supplier contract',
    'Compare the two drafts and list every changed clause.',
    'Four clauses differ: payment terms, liability, notice period and venue.',
  ],
  ['周会纪要', '整理今天周会的待办事项，按负责人分组 @张伟', '共 7 项待办，其中 2 项今天到期。'],
  [
    'Travel budget',
    'How much is left for Q3? The sheet is in ./budget.xlsx',
    '12,400 € remain after the flights that were booked yesterday.',
  ],
  [
    '客户问卷',
    '把这 120 条反馈归类，"价格"和"物流"分开统计。\n谢谢！',
    '价格 41 条，物流 33 条，其余 46 条。',
  ],
];
