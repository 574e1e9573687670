/**
 * Writes the slides templates that ship with the application: `npm run slides-templates`. It needs
 * LibreOffice for the previews. Look at these before you commit a change.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import PptxGenJS from 'pptxgenjs';
import { toChartArguments, toPackage } from '../src/office/ooxml/charts.ts';
import { attribute, child, descendants, remove } from '../src/office/ooxml/xml.ts';
import { completeTemplate } from '../src/office/pptx/masters.ts';
import { getRole } from '../src/office/pptx/shape-text.ts';
import { buildSkills } from './build-skills.ts';

const output = path.resolve(import.meta.dirname, '../resources/builtin-templates');

const font = 'Calibri';
const ink = '1F2933';
const muted = '66727F';
const white = 'FFFFFF';

interface Look {
  /** The main colour, dark enough for white text on it. */
  primary: string;
  /** A lively colour for small marks. */
  accent: string;
  /** A very light tint of the main colour, for tiles. */
  tint: string;
}

interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

const margin = 0.75;
const width = 13.333;
const inner = width - 2 * margin;
const content: Box = { x: margin, y: 1.75, w: inner, h: 4.85 };
const cardBox: Box = { ...content, h: 3.5 };
const messageBox: Box = { ...content, y: 5.55, h: 0.9 };
const visualBox: Box = { ...content, x: 5.9, w: 6.68 };

/** Draws the slides of one template. Titles and texts fill placeholders, so that layouts and outlines work. */
class Deck {
  readonly pptx = new PptxGenJS();
  readonly look: Look;

  constructor(title: string, look: Look) {
    this.look = look;
    this.pptx.layout = 'LAYOUT_WIDE';
    this.pptx.theme = { headFontFace: font, bodyFontFace: font };
    Object.assign(this.pptx, { title, author: '', company: '', subject: '' });
    this.#defineLayouts();
  }

  #defineLayouts(): void {
    const { primary, accent } = this.look;
    const text = (type: 'title' | 'body', box: Box, options: object) => ({
      placeholder: {
        options: { name: type, type, align: 'left' as const, margin: 0, ...box, ...options },
        text: '',
      },
    });
    const dark = { color: white, valign: 'top' as const };
    this.pptx.defineSlideMaster({
      title: 'Title Slide',
      background: { color: primary },
      objects: [
        { rect: { x: 0, y: 0, w: 0.35, h: '100%', fill: { color: accent } } },
        { rect: { x: 9.6, y: 0, w: 3.74, h: '100%', fill: { color: white, transparency: 94 } } },
        { rect: { x: 11.4, y: 0, w: 1.94, h: '100%', fill: { color: white, transparency: 94 } } },
        text(
          'title',
          { x: 1.1, y: 1.7, w: 9.6, h: 2.2 },
          { ...dark, fontSize: 48, bold: true, valign: 'bottom' },
        ),
        text('body', { x: 1.1, y: 4.2, w: 9.6, h: 1.6 }, { ...dark, fontSize: 22 }),
      ],
    });
    this.pptx.defineSlideMaster({
      title: 'Section',
      background: { color: accent },
      objects: [
        { rect: { x: 0, y: 0, w: 0.35, h: '100%', fill: { color: primary } } },
        text(
          'title',
          { x: 1.1, y: 2.3, w: 10.8, h: 1.6 },
          { ...dark, fontSize: 40, bold: true, valign: 'bottom' },
        ),
        text('body', { x: 1.1, y: 4.15, w: 10.8, h: 1.4 }, { ...dark, fontSize: 20 }),
      ],
    });
    const bodies = {
      'Title and Content': content,
      'Text and Visual': { ...content, w: 4.6, h: 2.9 },
      'Title Only': undefined,
    };
    for (const [title, body] of Object.entries(bodies)) {
      this.pptx.defineSlideMaster({
        title,
        background: { color: white },
        slideNumber: {
          x: width - margin - 1,
          y: 6.95,
          w: 1,
          h: 0.3,
          fontSize: 11,
          color: muted,
          align: 'right',
          margin: 0,
        },
        objects: [
          { rect: { x: margin, y: 0.52, w: 0.62, h: 0.07, fill: { color: accent } } },
          text(
            'title',
            { x: margin, y: 0.68, w: inner, h: 0.8 },
            { fontSize: 28, bold: true, color: primary, valign: 'middle' },
          ),
          ...(body ? [text('body', body, { fontSize: 20, color: ink, valign: 'top' })] : []),
        ],
      });
    }
  }

  slide(
    masterName: string,
    title: string,
    notes: string,
    body?: string | string[],
  ): PptxGenJS.Slide {
    const slide = this.pptx.addSlide({ masterName });
    slide.addText(title, { placeholder: 'title' });
    if (typeof body === 'string') slide.addText(body, { placeholder: 'body' });
    if (Array.isArray(body)) {
      const lines = body.map((text, index) => ({
        text,
        options: { breakLine: index < body.length - 1 },
      }));
      slide.addText(lines, { placeholder: 'body' });
    }
    slide.addNotes(notes);
    return slide;
  }

  /** Figures in tiles: the value, what it measures and how it has changed. */
  figures(
    slide: PptxGenJS.Slide,
    figures: [value: string, label: string, change: string][],
    y = content.y,
  ): void {
    const gap = 0.25;
    const w = (inner - gap * (figures.length - 1)) / figures.length;
    for (const [index, [value, label, change]] of figures.entries()) {
      const x = margin + index * (w + gap);
      slide.addShape('rect', { x, y, w, h: 1.75, fill: { color: this.look.tint } });
      slide.addShape('rect', { x, y, w: 0.07, h: 1.75, fill: { color: this.look.accent } });
      slide.addText(
        [
          {
            text: value,
            options: { fontSize: 32, bold: true, color: this.look.primary, breakLine: true },
          },
          { text: label, options: { fontSize: 14, color: ink, breakLine: true } },
          { text: change, options: { fontSize: 12, color: muted } },
        ],
        { x: x + 0.25, y, w: w - 0.35, h: 1.75, margin: 0, valign: 'middle' },
      );
    }
  }

  /** Cards side by side, each with a heading and short lines. */
  cards(
    slide: PptxGenJS.Slide,
    cards: [heading: string, ...lines: string[]][],
    box: Box = cardBox,
    isNumbered = false,
  ): void {
    const gap = 0.3;
    const w = (box.w - gap * (cards.length - 1)) / cards.length;
    for (const [index, [heading, ...lines]] of cards.entries()) {
      const place = { x: box.x + index * (w + gap), y: box.y, w, h: box.h };
      slide.addShape('rect', { ...place, fill: { color: this.look.tint } });
      slide.addShape('rect', { ...place, h: 0.07, fill: { color: this.look.accent } });
      const number = isNumbered
        ? [
            {
              text: String(index + 1),
              options: { fontSize: 36, bold: true, color: this.look.accent, breakLine: true },
            },
          ]
        : [];
      slide.addText(
        [
          ...number,
          {
            text: heading,
            options: { fontSize: 24, bold: true, color: this.look.primary, breakLine: true },
          },
          ...lines.map((text, line) => ({
            text,
            options: {
              fontSize: 20,
              color: ink,
              paraSpaceBefore: 8,
              breakLine: line < lines.length - 1,
            },
          })),
        ],
        {
          x: place.x + 0.28,
          y: place.y + 0.3,
          w: w - 0.5,
          h: place.h - 0.5,
          margin: 0,
          valign: 'top',
        },
      );
    }
  }

  /** The sentence that the listeners should keep, below everything else. */
  message(slide: PptxGenJS.Slide, text: string): void {
    const { primary, accent } = this.look;
    slide.addShape('rect', { ...messageBox, fill: { color: primary } });
    slide.addShape('rect', { ...messageBox, w: 0.12, fill: { color: accent } });
    slide.addText(text, {
      ...messageBox,
      x: messageBox.x + 0.4,
      w: messageBox.w - 0.6,
      margin: 0,
      valign: 'middle',
      fontSize: 20,
      bold: true,
      color: white,
    });
  }

  /** The most important figure of a slide, below its text. */
  keyFigure(slide: PptxGenJS.Slide, value: string, label: string): void {
    const box = { x: margin, y: 4.85, w: 4.6, h: 1.6 };
    slide.addShape('rect', { ...box, fill: { color: this.look.tint } });
    slide.addShape('rect', { ...box, w: 0.07, fill: { color: this.look.accent } });
    slide.addText(
      [
        {
          text: value,
          options: { fontSize: 40, bold: true, color: this.look.primary, breakLine: true },
        },
        { text: label, options: { fontSize: 16, color: ink } },
      ],
      { ...box, x: box.x + 0.3, w: box.w - 0.4, margin: 0, valign: 'middle' },
    );
  }

  table(slide: PptxGenJS.Slide, rows: string[][], colW: number[], box: Box = content): void {
    const none = { type: 'none' } as const;
    const line = { pt: 0.75, color: 'D5DBE1' };
    const total = colW.reduce((sum, each) => sum + each);
    slide.addTable(
      rows.map((cells, row) =>
        cells.map((text) => ({
          text,
          options: {
            bold: row === 0,
            color: row === 0 ? white : ink,
            fill: row === 0 ? { color: this.look.primary } : undefined,
            border: [none, none, row === 0 ? none : line, none] as [
              typeof none,
              typeof none,
              typeof none,
              typeof none,
            ],
          },
        })),
      ),
      {
        ...box,
        colW: colW.map((each) => (each / total) * box.w),
        rowH: 0.66,
        fontFace: font,
        fontSize: 18,
        valign: 'middle',
        margin: [0.04, 0.12, 0.04, 0.12],
      },
    );
  }

  chart(slide: PptxGenJS.Slide, chart: Parameters<typeof toChartArguments>[0], box: Box): void {
    const [type, data, options] = toChartArguments(chart, this.look.primary, 13);
    const colors = [this.look.primary, this.look.accent, 'A9B4C0', '6C8EAD', 'D9A441'];
    const shown = options.chartColors?.length ?? 1;
    slide.addChart(type, data, {
      ...options,
      ...box,
      chartColors: colors
        .slice(0, Math.max(shown, chart.series.length))
        .slice(
          0,
          type === 'doughnut' || type === 'pie' ? chart.categories.length : chart.series.length,
        ),
    });
  }

  async save(file: string): Promise<void> {
    const archive = await toPackage(this.pptx);
    completeTemplate(archive, this.look.primary);
    for (const master of archive.related('ppt/presentation.xml', 'slideMaster')) {
      const theme = archive.xml(archive.related(master, 'theme')[0]!);
      const set = (name: string, color: string) =>
        child(descendants(theme, `a:${name}`)[0], 'a:srgbClr')?.setAttribute('val', color);
      set('accent2', this.look.accent);
      set('dk2', this.look.primary);
      set('lt2', this.look.tint);
    }
    // The library switches off the bullets that the layouts define.
    for (const slide of archive.related('ppt/presentation.xml', 'slide')) {
      const [layout] = archive.related(slide, 'slideLayout');
      const name = attribute(child(archive.xml(layout!), 'p:cSld'), 'name');
      if (name === 'Title Slide' || name === 'Section') continue;
      for (const shape of descendants(archive.xml(slide), 'p:sp')) {
        if (getRole(shape) === 'body') remove(...descendants(shape, 'a:pPr'));
      }
    }
    writeFileSync(file, archive.save());
  }
}

interface Template {
  /** The name of its folder. */
  name: string;
  titleKey: string;
  title: string;
  description: string;
  descriptionZh: string;
  look: Look;
  draw: (deck: Deck) => void;
}

const templates: Template[] = [
  {
    name: 'quarterly-review',
    titleKey: 'slidesTemplates.quarterlyReview',
    title: 'Quarterly review',
    description: 'Results, reasons and decisions of a quarter, for the management or the team',
    descriptionZh: '面向管理层或团队的季度回顾：成果、原因与决策',
    look: { primary: '14324F', accent: '1E8E8A', tint: 'EEF4F7' },
    draw(deck) {
      deck.slide(
        'Title Slide',
        'Quarterly review',
        'Welcome, and the one result that everybody should remember.',
        'Third quarter 2027 · Company name',
      );
      const summary = deck.slide(
        'Title Only',
        'We grew by 12 %, and costs stayed level',
        'Say the result first, then what it means for the year.',
      );
      deck.figures(summary, [
        ['€ 4.6 m', 'Revenue', '+12 % on last year'],
        ['31 %', 'Margin', '+2 points'],
        ['184', 'New customers', 'Goal: 170'],
        ['94 %', 'Customers who stay', 'Unchanged'],
      ]);
      deck.cards(
        summary,
        [
          ['What carried us', 'New partners in the north', 'Shorter delivery times'],
          ['What held us back', 'Two projects began late', 'Higher energy prices'],
        ],
        { ...content, y: 3.8, h: 2.8 },
      );
      const revenue = deck.slide(
        'Text and Visual',
        'Each month was better than a year ago',
        'Explain the strongest month, and the weakest.',
        [
          'September was our best month ever',
          'August was weak, as in every summer',
          'Orders for the next quarter are up by 9 %',
        ],
      );
      deck.chart(
        revenue,
        {
          type: 'column',
          title: 'Revenue in k€',
          categories: ['July', 'August', 'September'],
          series: [
            { name: '2026', values: [1320, 1240, 1550] },
            { name: '2027', values: [1490, 1360, 1750] },
          ],
        },
        visualBox,
      );
      deck.keyFigure(revenue, '+12 %', 'Revenue on last year');
      const regions = deck.slide(
        'Title Only',
        'The north leads, the south needs help',
        'Name the person who will look after the south.',
      );
      deck.table(
        regions,
        [
          ['Region', 'Revenue', 'Change', 'Goal reached', 'Remark'],
          ['North', '€ 1.9 m', '+21 %', 'Yes', 'Three new partners'],
          ['West', '€ 1.3 m', '+10 %', 'Yes', 'Stable prices'],
          ['East', '€ 0.8 m', '+6 %', 'Almost', 'One large order moved to October'],
          ['South', '€ 0.6 m', '−4 %', 'No', 'Two vacancies in sales'],
        ],
        [2, 2, 1.6, 2, 4.4],
      );
      deck.message(regions, 'Two new colleagues start in the south in October');
      const trend = deck.slide(
        'Title Only',
        'We will pass our goal for the year',
        'Say what has to happen for the forecast to come true.',
      );
      deck.chart(
        trend,
        {
          type: 'line',
          title: 'Revenue since January, in m€',
          categories: ['Q1', 'Q2', 'Q3', 'Q4 (forecast)'],
          series: [
            { name: 'Goal', values: [4, 8, 12, 16] },
            { name: 'Actual', values: [4.1, 8.9, 13.5, 18.2] },
          ],
        },
        content,
      );
      const plan = deck.slide(
        'Title Only',
        'Three tasks decide the next quarter',
        'Each task has one owner and one date.',
      );
      deck.cards(
        plan,
        [
          [
            'Fill the vacancies',
            'Two people for sales in the south',
            'Owner: name',
            'By 31 October',
          ],
          ['Deliver on time', 'Second shift in the warehouse', 'Owner: name', 'By 15 November'],
          ['Renew contracts', 'Twelve large customers', 'Owner: name', 'By 10 December'],
        ],
        cardBox,
        true,
      );
      deck.message(plan, 'Together they secure € 1.2 m of revenue');
      const decisions = deck.slide(
        'Title Only',
        'We need two decisions today',
        'End with the decision, and write down who does what.',
      );
      deck.cards(
        decisions,
        [
          [
            'Approve the second shift',
            'Costs € 85,000 until March',
            'Saves four days for each delivery',
          ],
          ['Choose the next region', 'East: more customers', 'South: less competition'],
        ],
        cardBox,
        true,
      );
      deck.message(decisions, 'Decided today, both help us before Christmas');
    },
  },
  {
    name: 'project-proposal',
    titleKey: 'slidesTemplates.projectProposal',
    title: 'Project proposal',
    description:
      'A problem, your solution, its plan and its price, for customers or your own management',
    descriptionZh: '面向客户或内部管理层的方案：问题、解决办法、计划与价格',
    look: { primary: '23423A', accent: 'D9822B', tint: 'F4F3EC' },
    draw(deck) {
      deck.slide(
        'Title Slide',
        'Project name: the benefit in a few words',
        'Say who you are, and what the listeners will decide at the end.',
        'Proposal for customer · Date',
      );
      const problem = deck.slide(
        'Text and Visual',
        'Every third order arrives too late',
        'Let the customer confirm the problem before you go on.',
        [
          'Orders are copied by hand between three systems',
          'Nobody sees a delay before the customer does',
          'Each late order costs € 140 on average',
        ],
      );
      deck.chart(
        problem,
        {
          type: 'doughnut',
          title: 'Orders of the last twelve months',
          categories: ['On time', 'Up to 3 days late', 'Later'],
          series: [{ name: 'Orders', values: [66, 23, 11] }],
        },
        visualBox,
      );
      deck.keyFigure(problem, '34 %', 'of all orders are late');
      const solution = deck.slide(
        'Title Only',
        'One system shows every order and warns in time',
        'One sentence for each part. Details belong in the appendix.',
      );
      deck.cards(
        solution,
        [
          ['See', 'All orders in one list', 'Always up to date'],
          ['Warn', 'A message before a delay', 'With a proposal what to do'],
          ['Learn', 'Reasons of all delays', 'A report for each month'],
        ],
        cardBox,
        true,
      );
      deck.message(solution, 'Goal: fewer than one late order in ten');
      const scope = deck.slide(
        'Title Only',
        'What you get, and what is not included',
        'Say openly what is not part of the price.',
      );
      deck.table(
        scope,
        [
          ['Part', 'Result', 'Your contribution'],
          ['Analysis', 'Description of the present process', 'Two interviews of one hour'],
          ['Set-up', 'System with your data, tested', 'Access to the three old systems'],
          ['Training', 'Four sessions and a short guide', 'Rooms and dates'],
          ['Support', 'Help by phone for three months', 'One person to contact'],
          ['Not included', 'New hardware', '–'],
        ],
        [2, 5, 5],
      );
      const plan = deck.slide(
        'Title Only',
        'After ten weeks everybody works with it',
        'Point out the dates that depend on the customer.',
      );
      drawSchedule(
        deck,
        plan,
        [
          ['Analysis', 0, 2],
          ['Set-up', 2, 4],
          ['Test with one team', 5, 2],
          ['Training', 7, 2],
          ['Start for everybody', 9, 1],
        ],
        10,
      );
      const price = deck.slide(
        'Text and Visual',
        'The project pays for itself within a year',
        'Show how you worked it out, and which figures are estimates.',
        [
          'Training and support are included',
          'Saves about € 5,200 each month',
          'Price is valid until 30 November',
        ],
      );
      deck.chart(
        price,
        {
          type: 'bar',
          title: 'Costs in k€',
          categories: ['Analysis', 'Set-up', 'Training', 'Support'],
          series: [{ name: 'Costs', values: [8, 26, 8, 6] }],
        },
        visualBox,
      );
      deck.keyFigure(price, '€ 48,000', 'fixed price, paid once');
      const team = deck.slide(
        'Title Only',
        'These people work for you',
        'Introduce only those who will really be there.',
      );
      deck.cards(team, [
        ['Name', 'Project lead', 'Phone and email'],
        ['Name', 'Set-up and data', 'Ten years with such systems'],
        ['Name', 'Training', 'Your contact after the start'],
      ]);
      deck.message(team, 'One contact for all your questions: name, phone');
      const next = deck.slide(
        'Title Only',
        'With your decision by 15 November we begin in December',
        'Agree on the first date before you leave.',
      );
      deck.cards(next, [
        ['15 November', 'Your decision'],
        ['22 November', 'Contract signed', 'Dates of the first interviews'],
        ['1 December', 'The project begins'],
      ]);
      deck.message(next, 'Questions before then? Name, phone, email');
    },
  },
  {
    name: 'training',
    titleKey: 'slidesTemplates.training',
    title: 'Training',
    description: 'A course with goals, examples, exercises and a summary',
    descriptionZh: '包含目标、示例、练习与总结的培训课程',
    look: { primary: '3B2F63', accent: 'D1495B', tint: 'F5F2FA' },
    draw(deck) {
      deck.slide(
        'Title Slide',
        'Topic of the training',
        'Welcome everybody, and ask what they expect.',
        'Half a day · Trainer · Date',
      );
      const goals = deck.slide(
        'Title Only',
        'After this training you can …',
        'Goals are things that people can do, not things that they have heard.',
      );
      deck.cards(
        goals,
        [
          ['Explain', 'Why the topic matters for our daily work'],
          ['Apply', 'The four steps to a case of your own'],
          ['Check', 'Whether a result is good enough'],
        ],
        cardBox,
        true,
      );
      deck.message(goals, 'You need no previous knowledge');
      const agenda = deck.slide('Title Only', 'Agenda', 'Keep to the breaks.');
      deck.table(
        agenda,
        [
          ['Time', 'Subject', 'Form'],
          ['09:00', 'Why it matters', 'Talk and questions'],
          ['09:30', 'The four steps', 'Example together'],
          ['10:30', 'Break', ''],
          ['10:45', 'Your own case', 'Exercise in pairs'],
          ['11:45', 'Summary and questions', 'Round'],
        ],
        [1.5, 6, 4],
      );
      deck.slide(
        'Section',
        '1  Why it matters',
        'A short pause. Ask who has met the problem.',
        'What goes wrong today, and what it costs us',
      );
      const facts = deck.slide(
        'Text and Visual',
        'Most mistakes happen in the first step',
        'Ask for the reasons before you show them.',
        [
          'Half of all mistakes could be avoided',
          'Nobody plans time for the first step',
          'Later steps cannot repair it',
        ],
      );
      deck.chart(
        facts,
        {
          type: 'bar',
          title: 'Mistakes by step, in percent',
          categories: ['Prepare', 'Do', 'Check', 'Hand over'],
          series: [{ name: 'Mistakes', values: [52, 21, 9, 18] }],
        },
        visualBox,
      );
      deck.keyFigure(facts, '5 minutes', 'of preparation save an hour');
      const steps = deck.slide(
        'Title Only',
        'Four steps lead to a good result',
        'Go through the steps with one example from our work.',
      );
      deck.cards(
        steps,
        [
          ['Prepare', 'What is the goal?', 'Who needs it?'],
          ['Do', 'One thing at a time', 'Note open questions'],
          ['Check', 'Compare with the goal', 'Ask a colleague'],
          ['Hand over', 'Say what is new', 'Agree on a date'],
        ],
        cardBox,
        true,
      );
      deck.message(steps, 'Never leave out the first step');
      const exercise = deck.slide(
        'Title Only',
        'Exercise: your own case',
        'Walk around and help. Remind everybody five minutes before the end.',
      );
      deck.cards(exercise, [
        [
          'Task',
          'Choose a case from last week',
          'Go through the four steps',
          'Write down what you would change',
        ],
        ['Rules', 'In pairs', '30 minutes', 'Two pairs present their result'],
      ]);
      deck.message(exercise, 'Result: one sentence that you will tell the others');
      const questions = deck.slide(
        'Title Only',
        'Questions to check yourself',
        'Let the group answer before you do.',
      );
      deck.cards(
        questions,
        [
          ['Where?', 'Which step prevents most mistakes?'],
          ['When?', 'How do you notice that a result is good enough?'],
          ['Who?', 'Whom do you ask if you are not sure?'],
        ],
        cardBox,
        true,
      );
      deck.message(questions, 'Write your answers down before you compare them');
      const summary = deck.slide(
        'Title Only',
        'Take this with you',
        'Everybody names one thing that they will do differently tomorrow.',
      );
      deck.cards(summary, [
        ['Prepare', 'Five minutes now save an hour later'],
        ['Compare', 'Check against the goal, not against a feeling'],
        ['Ask', 'Material and contact: address of the page'],
      ]);
      deck.message(summary, 'Next step: one case of your own this week');
    },
  },
];

/** Draws bars over weeks. */
function drawSchedule(
  deck: Deck,
  slide: PptxGenJS.Slide,
  tasks: [name: string, start: number, length: number][],
  weeks: number,
): void {
  const left = 3.6;
  const week = (margin + inner - left) / weeks;
  for (let index = 0; index < weeks; index += 1) {
    const x = left + index * week;
    slide.addText(`Week ${index + 1}`, {
      x,
      y: content.y,
      w: week,
      h: 0.4,
      margin: 0,
      align: 'center',
      fontSize: 12,
      color: muted,
    });
    slide.addShape('line', {
      x,
      y: content.y + 0.45,
      w: 0,
      h: 4.3,
      line: { color: 'D5DBE1', width: 0.75 },
    });
  }
  for (const [index, [name, start, length]] of tasks.entries()) {
    const y = content.y + 0.65 + index * 0.82;
    slide.addText(name, {
      x: margin,
      y,
      w: left - margin - 0.2,
      h: 0.55,
      margin: 0,
      valign: 'middle',
      fontSize: 16,
      color: ink,
    });
    const isLast = index === tasks.length - 1;
    slide.addShape('rect', {
      x: left + start * week,
      y,
      w: length * week,
      h: 0.55,
      fill: { color: isLast ? deck.look.accent : deck.look.primary },
    });
  }
}

const pageWidth = 960;

/** Saves a picture of each slide as a page, because the window shows pages without loading further files. */
async function writePreviews(directory: string, skills: string): Promise<string[]> {
  const pictures = path.join(skills, 'pictures');
  rmSync(pictures, { recursive: true, force: true });
  const script = path.join(skills, 'pptx/scripts/pptx.mjs');
  execFileSync(process.execPath, [
    script,
    'render',
    path.join(directory, 'template.pptx'),
    '--to',
    pictures,
  ]);
  const files = readdirSync(pictures)
    .filter((name) => name.endsWith('.png'))
    .toSorted((a, b) => a.localeCompare(b, 'en', { numeric: true }));
  const pages: string[] = [];
  for (const [index, file] of files.entries()) {
    const image = await loadImage(path.join(pictures, file));
    const draw = (target: number) => {
      const canvas = createCanvas(target, Math.round((image.height / image.width) * target));
      canvas.getContext('2d').drawImage(image, 0, 0, canvas.width, canvas.height);
      return canvas;
    };
    if (index === 0)
      writeFileSync(path.join(directory, 'thumbnail.png'), await draw(480).encode('png'));
    const data = (await draw(pageWidth).encode('webp', 82)).toString('base64');
    const page = `slides/${index + 1}.html`;
    writeFileSync(
      path.join(directory, page),
      `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Slide ${index + 1}</title><style>img { width: 100%; height: 100%; object-fit: contain }</style></head>
<body><section class="slide"><img alt="Slide ${index + 1}" src="data:image/webp;base64,${data}"></section></body>
</html>
`,
    );
    pages.push(page);
  }
  return pages;
}

const skills = mkdtempSync(path.join(tmpdir(), 'slides-templates-'));
try {
  await buildSkills(skills);
  rmSync(output, { recursive: true, force: true });
  for (const { name, titleKey, title, description, descriptionZh, look, draw } of templates) {
    const directory = path.join(output, name);
    mkdirSync(path.join(directory, 'slides'), { recursive: true });
    const deck = new Deck(title, look);
    draw(deck);
    await deck.save(path.join(directory, 'template.pptx'));
    const pages = await writePreviews(directory, skills);
    const colors = {
      background: `#${white}`,
      primary: `#${look.primary}`,
      accent: `#${look.accent}`,
      text: `#${ink}`,
    };
    const referenceSlides = pages.map((file) => ({ file }));
    writeFileSync(
      path.join(directory, 'template.json'),
      `${JSON.stringify({ theme: { colors }, referenceSlides }, undefined, 2)}\n`,
    );
    writeFileSync(
      path.join(directory, 'TEMPLATE.md'),
      `---\nname: ${name}\ntitle_key: ${titleKey}\ndescription: ${description}\ndescription_zh: ${descriptionZh}\n---\n\n# ${title}\n\n${description}.\n`,
    );
  }
} finally {
  rmSync(skills, { recursive: true, force: true });
}
