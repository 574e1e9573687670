/** A text in Chinese and in English. */
type Pair<Content> = { zh: Content; en: Content };

interface Template {
  id: string;
  frequency: 'daily' | 'weekdays' | 'weekly' | 'monthly';
  time: string;
  /** Sunday is 0. */
  weekdays?: number[];
  title: Pair<string>;
  schedule: Pair<string>;
  prompt: Pair<string>;
}

const templates: Template[] = [
  {
    id: 'morning-briefing',
    frequency: 'weekdays',
    time: '08:30',
    title: { en: 'Morning briefing', zh: '晨间简报' },
    schedule: { en: 'Weekdays at 8:30', zh: '工作日 8:30' },
    prompt: {
      en: 'Prepare my day. From my email: what needs an answer today, most urgent first, with a draft of each short answer. From my calendar: today’s meetings and what I should have ready. Send nothing. If my email or calendar is not connected, say which connector is missing and use what you have.',
      zh: '为我安排今天的工作。查看我的邮件：列出今天需要回复的内容，按紧急程度排序，并为每封简短的回复拟好草稿。查看我的日历：列出今天的会议以及需要提前准备的事项。不要发送任何内容。如果邮件或日历尚未连接，请说明缺少哪个连接器，并使用现有信息。',
    },
  },
  {
    id: 'weekly-report',
    frequency: 'weekly',
    time: '16:00',
    weekdays: [5],
    title: { en: 'Weekly report', zh: '周报' },
    schedule: { en: 'Fridays at 16:00', zh: '每周五 16:00' },
    prompt: {
      en: 'Write my weekly report from the files in this folder that changed in the last seven days. One page in Word: results, open points with the person responsible, plan for next week. Name the file "Weekly report" with today’s date. Invent nothing; mark what you could not find out.',
      zh: '根据此文件夹中最近七天内更改过的文件撰写我的周报。用 Word 写一页：成果、未完成事项及负责人、下周计划。文件命名为“周报”加今天的日期。不要编造内容；无法确认的地方请注明。',
    },
  },
  {
    id: 'sales-figures',
    frequency: 'weekly',
    time: '08:00',
    weekdays: [1],
    title: { en: 'Sales figures', zh: '销售数据' },
    schedule: { en: 'Mondays at 8:00', zh: '每周一 8:00' },
    prompt: {
      en: 'Read the sales sheets in this folder. Compare last week with the week before and with the same week last year, as far as the data goes. Save an Excel workbook with the figures and one chart, and tell me in five sentences what changed, what stands out and what I should look into.',
      zh: '读取此文件夹中的销售表格。在数据允许的范围内，将上周与前一周以及去年同期进行对比。保存一个包含数据和一张图表的 Excel 工作簿，并用五句话告诉我有哪些变化、有什么突出之处、我应该关注什么。',
    },
  },
  {
    id: 'overdue-invoices',
    frequency: 'weekly',
    time: '09:00',
    weekdays: [2],
    title: { en: 'Overdue invoices', zh: '逾期账单' },
    schedule: { en: 'Tuesdays at 9:00', zh: '每周二 9:00' },
    prompt: {
      en: 'Find the invoices in this folder that are overdue today. List customer, amount, due date and days overdue, largest first. Draft a friendly reminder for each customer who has not had one this month. Send nothing and change no file.',
      zh: '找出此文件夹中截至今天已逾期的账单。列出客户、金额、到期日和逾期天数，按金额从大到小排列。为本月尚未收到提醒的每位客户起草一封友好的催款信。不要发送任何内容，也不要更改任何文件。',
    },
  },
  {
    id: 'unanswered-mail',
    frequency: 'weekdays',
    time: '16:00',
    title: { en: 'Unanswered emails', zh: '未获回复的邮件' },
    schedule: { en: 'Weekdays at 16:00', zh: '工作日 16:00' },
    prompt: {
      en: 'Look through the emails that I sent in the last two weeks. List those with a question that nobody has answered for three days, and draft a short reminder for each. Send nothing.',
      zh: '查看我最近两周发出的邮件。列出其中包含问题、且三天内无人回复的邮件，并为每封起草一条简短的提醒。不要发送任何内容。',
    },
  },
  {
    id: 'industry-news',
    frequency: 'weekdays',
    time: '07:30',
    title: { en: 'News of our industry', zh: '行业新闻' },
    schedule: { en: 'Weekdays at 7:30', zh: '工作日 7:30' },
    prompt: {
      en: 'Search the web for what happened since yesterday in our industry and at our competitors. The files in this folder say what we do. Give me up to five items: what happened, why it matters to us, and a link. Leave out advertising and say so if there is no news.',
      zh: '在网上搜索自昨天以来我们行业和竞争对手的动态。此文件夹中的文件说明了我们的业务。最多列出五条：发生了什么、对我们有何影响，并附上链接。不要包含广告；如果没有新闻，请直接说明。',
    },
  },
  {
    id: 'meeting-preparation',
    frequency: 'weekdays',
    time: '17:00',
    title: { en: 'Tomorrow’s meetings', zh: '明天的会议' },
    schedule: { en: 'Weekdays at 17:00', zh: '工作日 17:00' },
    prompt: {
      en: 'Prepare tomorrow’s meetings from my calendar. For each: who takes part, what we last agreed, the decisions that are due, and three questions that I should ask. Use my emails and the files in this folder, and name your sources.',
      zh: '根据我的日历为明天的会议做准备。针对每场会议列出：参会人员、上次达成的共识、需要做出的决定，以及我应该提出的三个问题。请使用我的邮件和此文件夹中的文件，并注明来源。',
    },
  },
  {
    id: 'month-end',
    frequency: 'monthly',
    time: '09:00',
    title: { en: 'Month in figures', zh: '月度数据' },
    schedule: { en: 'On the 1st at 9:00', zh: '每月 1 日 9:00' },
    prompt: {
      en: 'Sum up last month from the sheets in this folder: income, costs by category, the five largest items and the difference from the month before. Save it as an Excel workbook with one sheet and one chart. List entries that look wrong or are missing.',
      zh: '根据此文件夹中的表格汇总上个月的情况：收入、按类别划分的成本、金额最大的五个项目，以及与前一个月的差异。保存为包含一张工作表和一张图表的 Excel 工作簿。列出看起来有误或缺失的条目。',
    },
  },
];

const schemaVersion = 1;

/** What the form of a scheduled task offers. */
const cronPromptTemplates = {
  schemaVersion,
  items: templates.map(({ id, frequency, time, weekdays, title, schedule, prompt }, order) => ({
    id,
    order,
    enabled: true,
    content: {
      zh: { title: title.zh, prompt: prompt.zh, scheduleLabel: schedule.zh },
      en: { title: title.en, prompt: prompt.en, scheduleLabel: schedule.en },
    },
    schedulePreset: { frequency, time, weekdays },
    needsFolder: prompt.en.includes('this folder'),
    needsWeb: prompt.en.includes('Search the web'),
  })),
};

type Prompt = [id: string, en: [string, string], zh: [string, string], needsFolder?: true];

function subject(id: string, en: string, zh: string, prompts: Prompt[]) {
  const toTexts = ([title, prompt]: [string, string]) => ({ title, prompt });
  const items = prompts.map(([name, english, chinese, needsFolder = false]) => ({
    id: name,
    content: { en: toTexts(english), zh: toTexts(chinese) },
    needsFolder,
  }));
  return { id, name: { en, zh }, items };
}

/** What the page of a new task suggests beside the everyday prompts. */
const homepageQuickPrompts = {
  categories: [
    subject('documents', 'Documents', '文档', [
      [
        'compare-contracts',
        [
          'Compare two contracts',
          'Compare the two contracts in this folder. Make a table of the clauses that differ, say which version is better for us, and mark what a lawyer should check.',
        ],
        [
          '对比两份合同',
          '对比此文件夹中的两份合同。用表格列出存在差异的条款，说明哪个版本对我们更有利，并标出需要律师核查的内容。',
        ],
        true,
      ],
      [
        'proposal',
        [
          'Write a proposal',
          'Write a two-page proposal in Word: the customer’s problem, our solution, scope, timetable and price. Ask me first for what you need to know.',
        ],
        [
          '撰写方案',
          '用 Word 撰写一份两页的方案：客户的问题、我们的解决方案、范围、时间表和价格。请先向我询问所需的信息。',
        ],
      ],
      [
        'summary',
        [
          'Sum up long documents',
          'Sum up each document in this folder in five sentences, with the decisions and deadlines it contains. Put everything on one page.',
        ],
        [
          '总结长文档',
          '用五句话总结此文件夹中的每份文档，并列出其中的决定和截止日期。全部放在一页上。',
        ],
        true,
      ],
      [
        'slides',
        [
          'Turn a document into slides',
          'Turn the document in this folder into a presentation of at most ten slides. One message on each slide, numbers as charts, and the decision at the end.',
        ],
        [
          '将文档做成幻灯片',
          '将此文件夹中的文档做成最多十页的演示文稿。每页只讲一个要点，数字用图表呈现，最后一页给出需要做的决定。',
        ],
        true,
      ],
    ]),
    subject('figures', 'Figures', '数据', [
      [
        'clean-table',
        [
          'Clean up a table',
          'Clean up the table in this folder: one format for dates and amounts, no duplicates, no empty rows. Save the result as a new file and list what you changed.',
        ],
        [
          '整理表格',
          '整理此文件夹中的表格：统一日期和金额的格式，删除重复项和空行。将结果另存为新文件，并列出您所做的更改。',
        ],
        true,
      ],
      [
        'merge-tables',
        [
          'Merge several tables',
          'Merge the tables in this folder into one Excel workbook, with a column that names the source of each row. Tell me where they contradict each other.',
        ],
        [
          '合并多个表格',
          '将此文件夹中的表格合并为一个 Excel 工作簿，并用一列标明每行的来源。告诉我它们之间有哪些矛盾。',
        ],
        true,
      ],
      [
        'budget',
        [
          'Plan a budget',
          'Build a budget in Excel with formulas, months as columns and a chart. Ask me first for the income, the costs and the period.',
        ],
        [
          '制定预算',
          '用 Excel 制作一份带公式的预算，以月份为列并附一张图表。请先询问我收入、成本和时间范围。',
        ],
      ],
      [
        'find-errors',
        [
          'Find errors in a sheet',
          'Check the formulas and figures of the workbook in this folder. List each cell that looks wrong, why, and what it should be. Change nothing.',
        ],
        [
          '查找表格中的错误',
          '检查此文件夹中工作簿的公式和数据。列出每个看起来有误的单元格、原因以及正确的值。不要做任何更改。',
        ],
        true,
      ],
    ]),
    subject('meetings', 'Meetings', '会议', [
      [
        'minutes',
        [
          'Write the minutes',
          'Turn these notes into minutes with decisions, tasks, owners and dates: ',
        ],
        ['撰写会议纪要', '将以下笔记整理成会议纪要，列出决定、任务、负责人和日期：'],
      ],
      [
        'agenda',
        [
          'Plan an agenda',
          'Plan the agenda of a one-hour meeting that ends with a decision. Say what everybody should read before. The topic: ',
        ],
        [
          '安排会议议程',
          '为一场一小时、以做出决定为目标的会议安排议程，并说明与会者需要提前阅读的内容。主题：',
        ],
      ],
      [
        'hard-conversation',
        [
          'Prepare a difficult talk',
          'Help me prepare a difficult conversation: my goal, how to begin, likely objections and good answers. The situation: ',
        ],
        [
          '准备一次不好开口的谈话',
          '帮我准备一次不好开口的谈话：我的目标、如何开场、可能的反对意见以及得体的回应。情况：',
        ],
      ],
    ]),
  ],
};

/** The same for the e-commerce edition, whose profile names this key. */
const ecommerceQuickPrompts = {
  categories: [
    subject('listings', 'Listings', '商品', [
      [
        'improve-listing',
        [
          'Improve a listing',
          'Read this listing as a buyer would. Name what is missing or hard to believe, and rewrite the title, the selling points and the description: ',
        ],
        [
          '优化商品详情',
          '以买家的视角阅读以下商品详情，指出缺失或难以令人信服的内容，并重写标题、卖点和描述：',
        ],
      ],
      [
        'translate-listings',
        [
          'Translate listings',
          'Translate the listings in this folder. Ask me for the languages first. Keep measures, warnings and product names exact, and save one file for each language.',
        ],
        [
          '翻译商品详情',
          '翻译此文件夹中的商品详情。请先询问我需要哪些语言。尺寸、警示信息和产品名称必须准确，每种语言保存为一个文件。',
        ],
        true,
      ],
    ]),
    subject('customers', 'Customers', '客户', [
      [
        'reviews',
        [
          'Learn from reviews',
          'Read the reviews in this folder. Group the complaints by cause, count them, quote one of each, and propose what to change first.',
        ],
        [
          '从评价中学习',
          '阅读此文件夹中的评价。按原因对投诉进行分组并计数，每组引用一条，并建议应首先改进什么。',
        ],
        true,
      ],
      [
        'answer-complaint',
        [
          'Answer a complaint',
          'Write a friendly answer to this complaint that offers a solution and promises nothing else: ',
        ],
        ['回复投诉', '为以下投诉撰写一封友好的回复，提出解决办法，不作其他承诺：'],
      ],
    ]),
  ],
};

/** The operational content that everybody gets. There are no campaigns or announcements. */
export const homeContent = {
  'component:CronPromptTemplates': cronPromptTemplates,
  'component:HomepageQuickPrompts': homepageQuickPrompts,
  'component:EcommerceQuickPrompts': ecommerceQuickPrompts,
};
