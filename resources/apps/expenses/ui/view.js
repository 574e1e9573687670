await nuvikwork.ready;

const texts = {
  en: {
    title: 'Expenses',
    what: 'New expense',
    amount: 'Amount',
    add: 'Add',
    open: 'To claim back',
    report: 'Prepare report',
    reportPrompt: 'Prepare an expense report of everything that I have not claimed yet.',
    tripPrompt: (trip) => `Prepare an expense report for “${trip}”.`,
    otherPrompt: 'Prepare an expense report of the expenses that belong to no trip.',
    markClaimed: 'Mark as claimed',
    markOpen: 'Not claimed yet',
    noTrip: 'Other expenses',
    claimed: (count) => `Claimed (${count})`,
    marked: 'Marked as claimed.',
    noReceipt: 'No receipt',
    save: 'Save',
    remove: 'Delete',
    cancel: 'Cancel',
    removed: (what) => `“${what}” was deleted.`,
    undo: 'Undo',
    failed: 'That did not work. Please try again.',
    badAmount: 'Enter an amount, such as 12.50',
    currency: 'Currency',
    date: 'Date',
    category: 'Category',
    trip: 'Trip or project',
    receipt: 'Receipt: file or number',
    empty:
      'Nothing to claim back. Drop receipts into the conversation and ask the agent to add them, or type an expense above.',
    categories: {
      travel: 'Travel',
      lodging: 'Hotel',
      meals: 'Meals',
      supplies: 'Supplies',
      other: 'Other',
    },
  },
  zh: {
    title: '报销',
    what: '新费用',
    amount: '金额',
    add: '添加',
    open: '待报销',
    report: '生成报销单',
    reportPrompt: '为所有尚未报销的费用生成报销单。',
    tripPrompt: (trip) => `为“${trip}”生成报销单。`,
    otherPrompt: '为不属于任何出差的费用生成报销单。',
    markClaimed: '标记为已报销',
    markOpen: '尚未报销',
    noTrip: '其他费用',
    claimed: (count) => `已报销（${count}）`,
    marked: '已标记为已报销。',
    noReceipt: '缺少票据',
    save: '保存',
    remove: '删除',
    cancel: '取消',
    removed: (what) => `已删除“${what}”。`,
    undo: '撤销',
    failed: '操作失败，请重试。',
    badAmount: '请输入金额，例如 12.50',
    currency: '货币',
    date: '日期',
    category: '类别',
    trip: '出差或项目',
    receipt: '票据：文件名或编号',
    empty: '没有待报销的费用。把票据拖进对话，让助手添加，或在上方输入一笔费用。',
    categories: {
      travel: '交通',
      lodging: '住宿',
      meals: '餐饮',
      supplies: '办公用品',
      other: '其他',
    },
  },
};
const language = document.documentElement.lang.startsWith('zh') ? 'zh' : 'en';
const t = texts[language];
document.title = t.title;
const currencies = ['CNY', 'EUR', 'USD', 'GBP', 'JPY', 'HKD', 'SGD', 'CHF'];
const [summary, add, list, notice] = ['summary', 'add', 'list', 'notice'].map((id) =>
  document.getElementById(id),
);
const today = () => new Date().toLocaleDateString('sv');

let expenses = [];
let editing;

function element(tag, properties = {}, ...children) {
  const node = Object.assign(document.createElement(tag), properties);
  node.append(...children.filter(Boolean));
  return node;
}

const money = (amount, currency) =>
  new Intl.NumberFormat(language, { style: 'currency', currency }).format(amount);

/** Returns [currency, sum] pairs, the largest sum first. Thousandths keep the sums exact. */
function sums(items) {
  const groups = Object.groupBy(items, ({ currency }) => currency);
  return Object.entries(groups)
    .map(([currency, group]) => [
      currency,
      group.reduce((sum, { amount }) => sum + Math.round(amount * 1000), 0) / 1000,
    ])
    .toSorted(([, a], [, b]) => b - a);
}

/** Reads "1,234.50" as well as "1.234,50". A last group of three digits is no fraction. */
function readAmount(text) {
  const [, sign, whole, fraction = ''] =
    /^(-?)([\d.,'\s]*?)(?:[.,](\d{1,2}))?$/.exec(text.trim().replace('−', '-')) ?? [];
  const digits = whole?.replaceAll(/\D/g, '');
  return digits || fraction ? Number(`${sign}${digits || 0}.${fraction || 0}`) : undefined;
}

function say(text, undo) {
  notice.hidden = false;
  notice.replaceChildren(
    text,
    ...(undo ? [element('button', { className: 'link', textContent: t.undo, onclick: undo })] : []),
  );
  clearTimeout(say.timer);
  say.timer = setTimeout(() => (notice.hidden = true), 8000);
}

async function change(command, input) {
  try {
    notice.hidden = true;
    show(await nuvikwork.call(command, input));
    return true;
  } catch {
    say(t.failed);
    return false;
  }
}

const save = (...items) => change('save', { items });

/** Returns the amount of a form, or tells the user what is wrong with it. */
function amountOf({ elements: { amount } }) {
  const value = readAmount(amount.value);
  amount.setCustomValidity(value === undefined ? t.badAmount : '');
  amount.oninput = () => amount.setCustomValidity('');
  amount.reportValidity();
  return value;
}

function currencySelect(selected) {
  const known = [
    ...new Set([selected, ...expenses.map(({ currency }) => currency), ...currencies]),
  ];
  return known.map((code) =>
    element('option', { value: code, textContent: code, selected: code === selected }),
  );
}

function showExpense(expense) {
  if (editing === expense.id) return element('article', {}, showForm(expense));
  const { what, amount, currency, date, category, receipt, claimed } = expense;
  const day = new Date(`${date}T12:00`).toLocaleDateString(language, {
    day: 'numeric',
    month: 'short',
    ...(date.slice(0, 4) !== today().slice(0, 4) && { year: 'numeric' }),
  });
  const facts = element('span', {
    className: 'facts',
    textContent: `${day} · ${t.categories[category]}`,
  });
  if (receipt) facts.append(` · ${receipt}`);
  else if (!claimed) {
    facts.append(' · ', element('span', { className: 'missing', textContent: t.noReceipt }));
  }
  const edit = () => {
    editing = expense.id;
    show(expenses);
    list.querySelector('.edit input')?.focus();
  };
  return element(
    'article',
    {},
    element(
      'button',
      { className: 'row', onclick: edit },
      element('span', { className: 'what', textContent: what }),
      element('span', { className: 'amount', textContent: money(amount, currency) }),
      facts,
    ),
  );
}

function showForm(expense) {
  const { id, what, date, amount, currency, category, trip = '', receipt = '', claimed } = expense;
  const field = (name, value, label, more) =>
    element('input', { name, value, placeholder: label, ariaLabel: label, title: label, ...more });
  const trips = new Set(expenses.map((one) => one.trip).filter(Boolean));
  const shownAmount = new Intl.NumberFormat(language, {
    maximumFractionDigits: 3,
    useGrouping: false,
  }).format(amount);
  const close = () => {
    editing = undefined;
    form.remove();
    show(expenses);
  };
  const remove = async () => {
    editing = undefined;
    form.remove();
    if (await change('remove', { id })) say(t.removed(what), () => save(expense));
  };
  const form = element(
    'form',
    { className: 'edit', autocomplete: 'off' },
    field('what', what, t.what, { className: 'wide', required: true, maxLength: 200 }),
    field('date', date, t.date, { type: 'date', required: true }),
    field('amount', shownAmount, t.amount, { inputMode: 'decimal', required: true }),
    element('select', { name: 'currency', ariaLabel: t.currency }, ...currencySelect(currency)),
    element(
      'select',
      { name: 'category', ariaLabel: t.category },
      ...Object.entries(t.categories).map(([value, textContent]) =>
        element('option', { value, textContent, selected: value === category }),
      ),
    ),
    field('trip', trip, t.trip, { className: 'long', maxLength: 80 }),
    field('receipt', receipt, t.receipt, { className: 'wide', maxLength: 200 }),
    element(
      'datalist',
      { id: 'trips' },
      ...Array.from(trips, (value) => element('option', { value })),
    ),
    element(
      'footer',
      { className: 'wide' },
      element(
        'span',
        {},
        element('button', {
          type: 'button',
          className: 'link',
          textContent: t.remove,
          onclick: remove,
        }),
        claimed &&
          element('button', {
            type: 'button',
            className: 'link',
            textContent: t.markOpen,
            onclick: () => {
              editing = undefined;
              form.remove();
              void save({ id, claimed: false });
            },
          }),
      ),
      element(
        'span',
        {},
        element('button', {
          type: 'button',
          className: 'link',
          textContent: t.cancel,
          onclick: close,
        }),
        ' ',
        element('button', { className: 'primary', textContent: t.save }),
      ),
    ),
  );
  form.elements.trip.setAttribute('list', 'trips');
  form.onkeydown = ({ key }) => key === 'Escape' && close();
  form.onsubmit = async (event) => {
    event.preventDefault();
    // "12.345" dinars would be read as thousands.
    const value = form.elements.amount.value === shownAmount ? amount : amountOf(form);
    if (value === undefined) return;
    const values = { id, ...Object.fromEntries(new FormData(form)), amount: value };
    editing = undefined;
    form.remove();
    await save(values);
  };
  return form;
}

function showTrip([trip, items], _index, { length: tripCount }) {
  const total = sums(items).map(([currency, sum]) => money(sum, currency));
  const ids = items.map(({ id }) => id);
  return element(
    'section',
    {},
    element(
      'header',
      {},
      element(
        'span',
        {},
        element('h2', { textContent: trip || t.noTrip }),
        // A single trip has the button at the top.
        tripCount > 1 &&
          element('button', {
            className: 'link',
            textContent: t.report,
            onclick: () => nuvikwork.prefill(trip ? t.tripPrompt(trip) : t.otherPrompt),
          }),
        ' ',
        element('button', {
          className: 'link',
          textContent: t.markClaimed,
          onclick: async () => {
            if (await save(...ids.map((id) => ({ id, claimed: true })))) {
              say(t.marked, () => save(...ids.map((id) => ({ id, claimed: false }))));
            }
          },
        }),
      ),
      element('span', { className: 'amount', textContent: total.join(' · ') }),
    ),
    ...items.map(showExpense),
  );
}

function show(next) {
  expenses = next;
  const newestFirst = expenses.toSorted((a, b) => b.date.localeCompare(a.date));
  const open = newestFirst.filter(({ claimed }) => !claimed);
  const claimed = newestFirst.filter((expense) => expense.claimed);
  summary.replaceChildren(
    element(
      'div',
      {},
      element('small', { textContent: t.open }),
      ...(open.length > 0 ? sums(open) : [[add.elements.currency.value, 0]]).map(
        ([currency, sum]) => element('strong', { textContent: money(sum, currency) }),
      ),
    ),
    open.length > 0
      ? element('button', {
          className: 'primary',
          textContent: t.report,
          onclick: () => nuvikwork.prefill(t.reportPrompt),
        })
      : '',
  );
  // Don't take the form away while the user types, even if the agent has just changed the list.
  if (list.querySelector('form')?.contains(document.activeElement)) return;
  const isShown = list.querySelector('details')?.open;
  // Trips come first, those with the newest expense on top.
  const trips = Object.entries(Object.groupBy(open, ({ trip }) => trip ?? ''));
  list.replaceChildren(
    ...trips.toSorted(([a], [b]) => Number(!a) - Number(!b)).map(showTrip),
    ...(open.length === 0 ? [element('p', { className: 'empty', textContent: t.empty })] : []),
    ...(claimed.length > 0
      ? [
          element(
            'details',
            { open: isShown || claimed.some(({ id }) => id === editing) },
            element('summary', { textContent: t.claimed(claimed.length) }),
            ...claimed.map(showExpense),
          ),
        ]
      : []),
  );
}

const { what, amount, currency } = add.elements;
for (const [input, label] of [
  [what, t.what],
  [amount, t.amount],
]) {
  Object.assign(input, { placeholder: label, ariaLabel: label });
}
currency.ariaLabel = t.currency;
Object.assign(add.querySelector('button'), { className: 'primary', textContent: t.add });
add.onsubmit = async (event) => {
  event.preventDefault();
  const value = amountOf(add);
  if (value === undefined) return;
  const expense = { what: what.value.trim(), amount: value, currency: currency.value };
  if (!expense.what || !(await save({ ...expense, date: today() }))) return;
  what.value = '';
  amount.value = '';
  what.focus();
};

nuvikwork.on('changed', show);
expenses = await nuvikwork.call('load');
currency.append(
  ...currencySelect(expenses.at(-1)?.currency ?? (language === 'zh' ? 'CNY' : 'USD')),
);
show(expenses);
