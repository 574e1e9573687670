import * as z from 'zod';

/** The whole table is in the page, so a larger one belongs into a sheet. */
export const maxTableRows = 20_000;

const line = z.string().trim().min(1).max(300);
/** A cell or value: numbers are formatted for the reader's language, everything else is shown as it is. */
const value = z.union(
  [z.number(), z.string().max(2000), z.null()],
  'A value is a number, a text of up to 2000 characters, or null.',
);
/** How numbers are written. A currency is its code, such as "EUR". */
const format = z
  .union([z.enum(['number', 'percent']), z.string().regex(/^[A-Z]{3}$/)])
  .optional()
  .describe('"number", "percent" (0.12 is 12%) or a currency code such as "EUR"');

const figure = z.strictObject({
  label: line,
  value,
  format,
  change: z.number().optional().describe('Relative to the period before: 0.12 is +12%'),
  isRiseBad: z.boolean().optional().describe('For costs, delays and the like'),
  note: line.optional(),
});

const figures = z.strictObject({
  type: z.literal('figures'),
  figures: z.array(figure).min(1).max(8),
});

const chart = z
  .strictObject({
    type: z.enum(['column', 'bar', 'line', 'area', 'pie', 'doughnut']),
    title: line,
    format,
    stacked: z.boolean().optional(),
    categories: z
      .array(
        z
          .union([z.string().max(200), z.number(), z.null()], 'A category is a short text.')
          .transform((name) => String(name ?? '')),
      )
      .min(1)
      .max(2000),
    series: z
      .array(z.strictObject({ name: line, values: z.array(z.number().nullable()) }))
      .min(1)
      .max(12),
  })
  .refine(
    ({ categories, series }) => series.every(({ values }) => values.length === categories.length),
    'Each series needs one value for each category.',
  );

const table = z
  .strictObject({
    type: z.literal('table'),
    title: line,
    columns: z
      .array(z.strictObject({ name: line, format }))
      .min(1)
      .max(30),
    rows: z.array(z.array(value)).max(maxTableRows),
  })
  .refine(
    ({ columns, rows }) => rows.every(({ length }) => length === columns.length),
    'Each row needs one value for each column.',
  );

const note = z.strictObject({
  type: z.literal('text'),
  title: line.optional(),
  text: z.string().trim().min(1).max(4000),
});

export const dashboardBlockSchema = z.discriminatedUnion('type', [figures, chart, table, note]);

const fileName = z.string().regex(/^[\w-][\w.-]{0,99}$/);

/** What the agent gives for a dashboard. */
export const givenContentSchema = z.strictObject({
  headline: line.optional().describe('What stands out, in one sentence'),
  period: line.optional().describe('What the data covers, such as "21–27 December 2026"'),
  source: line.optional().describe('Where the data comes from, such as "12 sheets in Sales"'),
  blocks: z.array(dashboardBlockSchema).min(1).max(40),
  recipe: z
    .string()
    .max(8000)
    .optional()
    .describe(
      'How to make it again from new data: the folder or files, columns, filters and calculations. Never shown. Scheduled refreshes follow it',
    ),
});

/** What a dashboard shows at one time. The agent writes it; the application draws it. */
export const dashboardContentSchema = givenContentSchema.extend({
  /** The script that has computed the blocks. A refresh runs it again. */
  script: z.strictObject({ name: fileName, text: z.string().max(200_000) }).optional(),
});

export type DashboardContent = z.infer<typeof dashboardContentSchema>;
export type DashboardBlock = z.infer<typeof dashboardBlockSchema>;
export type DashboardFormat = z.infer<typeof format>;
export type DashboardChart = z.infer<typeof chart>;
export type DashboardTable = z.infer<typeof table>;
export type DashboardFigure = z.infer<typeof figure>;
