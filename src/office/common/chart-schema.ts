import * as z from 'zod';

export const chartLook = {
  type: z.enum(['column', 'bar', 'line', 'area', 'pie', 'doughnut']),
  title: z.string().optional(),
  stacked: z.boolean().optional(),
  /** Whether the values stand beside the bars, lines or areas. Only bars have them by default. */
  labels: z.boolean().optional(),
  /** A spreadsheet number format for the axis and the labels. */
  format: z.string().optional(),
};

export const chartSchema = z
  .strictObject({
    ...chartLook,
    categories: z.array(z.coerce.string()).min(1),
    series: z.array(z.strictObject({ name: z.string(), values: z.array(z.number()) })).min(1),
  })
  .refine(
    ({ categories, series }) => series.every(({ values }) => values.length === categories.length),
    'Each series needs one value for each category.',
  );

export type Chart = z.infer<typeof chartSchema>;
