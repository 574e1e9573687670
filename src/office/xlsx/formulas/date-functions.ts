import {
  errors,
  parseIsoDate,
  parseTime,
  type Scalar,
  type ScalarFunction,
  serialToDate,
  toGrid,
  toNumber,
  toText,
  Uncalculable,
  type Value,
} from './values.ts';

const secondsPerDay = 86_400;
/** Spreadsheets have a 29 February 1900, which did not exist. */
const missingDay = 60;
const maxSerial = 2_958_465;
/** The numbers for weekends of one day are 11 to 17, from Sunday on. Those for two days are 1 to 7, from Saturday on. */
const firstOneDayWeekend = 11;

type DateParts = [year: number, month: number, day: number];

/** Returns the number of a day. Months and days outside their range lead into other years and months. */
function toSerial(year: number, month: number, day: number): number {
  const serial = Math.round(Date.UTC(year, month - 1, day) / (secondsPerDay * 1000)) + 25_569;
  if (serial < 1 || serial > maxSerial) throw errors.num;
  return serial > missingDay ? serial : serial - 1;
}

function toDay(value: Scalar | undefined): number {
  const serial = Math.floor(toNumber(value ?? null));
  if (serial < 0 || serial > maxSerial) throw errors.num;
  return serial;
}

function split(value: Scalar | undefined): DateParts {
  const serial = toDay(value);
  if (serial === 0) return [1900, 1, 0];
  if (serial === missingDay) return [1900, 2, 29];
  const date = serialToDate(serial < missingDay ? serial + 1 : serial);
  return [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()];
}

function secondOfDay(value: Scalar | undefined): number {
  const serial = toNumber(value ?? null);
  if (serial < 0) throw errors.num;
  return Math.round((serial - Math.floor(serial)) * secondsPerDay) % secondsPerDay;
}

function lastDayOfMonth(year: number, month: number): number {
  return new Date(Date.UTC(year, month, 0)).getUTCDate();
}

function addMonths(value: Scalar | undefined, months: Scalar | undefined, day?: number): number {
  const [year, month, startDay] = split(value);
  const target = month + Math.trunc(toNumber(months ?? null));
  return toSerial(year, target, Math.min(day ?? startDay, lastDayOfMonth(year, target)));
}

/** Counts the days from one date to another as if every month had 30. */
function countDays360(start: Scalar, end: Scalar, isEuropean: boolean): number {
  const [[year, month, day], [endYear, endMonth, endDay]] = [split(start), split(end)];
  const isMonthEnd = !isEuropean && day === lastDayOfMonth(year, month);
  const first = isMonthEnd ? 30 : Math.min(day, 30);
  const last = endDay === 31 && (isEuropean || first === 30) ? 30 : endDay;
  return (endYear - year) * 360 + (endMonth - month) * 30 + last - first;
}

const isLeapYear = (year: number) => lastDayOfMonth(year, 2) === 29;

/** Returns the length of the year that the actual days between two dates are measured by. */
function yearLength(start: Scalar, end: Scalar): number {
  const [[year, month, day], [endYear, endMonth, endDay]] = [split(start), split(end)];
  const isLonger = endMonth > month || (endMonth === month && endDay > day);
  if (endYear - year > 1 || (endYear - year === 1 && isLonger))
    return (toSerial(endYear + 1, 1, 1) - toSerial(year, 1, 1)) / (endYear - year + 1);
  const leapDay = [year, endYear].filter(isLeapYear).map((each) => toSerial(each, 2, 29))[0];
  const isLeap =
    year === endYear
      ? isLeapYear(year)
      : leapDay && toDay(start) <= leapDay && leapDay <= toDay(end);
  return isLeap ? 366 : 365;
}

function yearFraction(first: Scalar, second: Scalar, basis: Scalar = 0): number {
  const [start, end] = [toDay(first), toDay(second)].toSorted((a, b) => a - b) as [number, number];
  switch (Math.trunc(toNumber(basis))) {
    case 0:
      if (split(start)[1] === 2 && split(start + 1)[1] === 3)
        throw new Uncalculable('programs differ in the years that begin at the end of February');
      return countDays360(start, end, false) / 360;
    case 1:
      return (end - start) / yearLength(start, end);
    case 2:
      return (end - start) / 360;
    case 3:
      return (end - start) / 365;
    case 4:
      return countDays360(start, end, true) / 360;
    default:
      throw errors.num;
  }
}

function countWholeMonths(start: Scalar, end: Scalar): number {
  const [[year, month, day], [endYear, endMonth, endDay]] = [split(start), split(end)];
  return (endYear - year) * 12 + endMonth - month - (endDay < day ? 1 : 0);
}

function dateDifference(start: Scalar, end: Scalar, unit: Scalar): number {
  if (toDay(start) > toDay(end)) throw errors.num;
  const months = countWholeMonths(start, end);
  switch (toText(unit).toUpperCase()) {
    case 'D':
      return toDay(end) - toDay(start);
    case 'M':
      return months;
    case 'Y':
      return Math.floor(months / 12);
    case 'YM':
      return months % 12;
    default:
      throw new Uncalculable('DATEDIF is calculated for the units "D", "M", "Y" and "YM" only');
  }
}

/** Returns 0 for the first day of a week that begins on the given day, where Monday is 0. */
function dayOfWeek(serial: number, firstDay: number): number {
  return (((serial - 2 - firstDay) % 7) + 7) % 7;
}

function weekday(value: Scalar, type: Scalar = 1): number {
  const number = toNumber(type);
  const serial = toDay(value);
  if (number === 3) return dayOfWeek(serial, 0);
  const firstDay = number === 1 ? 6 : number === 2 ? 0 : number - firstOneDayWeekend;
  if (!Number.isInteger(firstDay) || firstDay < 0 || firstDay > 6) throw errors.num;
  return dayOfWeek(serial, firstDay) + 1;
}

function isoWeek(value: Scalar): number {
  const thursday = toDay(value) - dayOfWeek(toDay(value), 0) + 3;
  return Math.floor((thursday - toSerial(split(thursday)[0], 1, 1)) / 7) + 1;
}

function weekNumber(value: Scalar, type: Scalar = 1): number {
  const number = toNumber(type);
  if (number === 21) return isoWeek(value);
  const newYear = toSerial(split(value)[0], 1, 1);
  return Math.floor((toDay(value) - newYear + weekday(newYear, type) - 1) / 7) + 1;
}

export const dateFunctions: Record<string, ScalarFunction> = {
  DATE: (year, month, day) => {
    const [years, months, days] = [year, month, day].map((part) => Math.floor(toNumber(part ?? 0)));
    if (years! < 0) throw errors.num;
    return toSerial(years! < 1900 ? years! + 1900 : years!, months!, days!);
  },
  DATEVALUE: (text) => Math.floor(parseIsoDate(toText(text)) ?? unknownDate(text)),
  TIMEVALUE: (text) =>
    (parseTime(toText(text)) ?? parseIsoDate(toText(text)) ?? unknownDate(text)) % 1,
  TIME: (hours, minutes, seconds) => {
    const [hour, minute, second] = [hours, minutes, seconds].map((part) =>
      Math.trunc(toNumber(part ?? 0)),
    );
    const total = hour! * 3600 + minute! * 60 + second!;
    if (total < 0) throw errors.num;
    return (total % secondsPerDay) / secondsPerDay;
  },
  YEAR: (date) => split(date)[0],
  MONTH: (date) => split(date)[1],
  DAY: (date) => split(date)[2],
  HOUR: (time) => Math.floor(secondOfDay(time) / 3600),
  MINUTE: (time) => Math.floor(secondOfDay(time) / 60) % 60,
  SECOND: (time) => secondOfDay(time) % 60,
  DAYS: (end, start) => toDay(end) - toDay(start),
  DAYS360: (start, end, isEuropean = false) => countDays360(start, end, Boolean(isEuropean)),
  DATEDIF: dateDifference,
  EDATE: (date, months) => addMonths(date, months),
  EOMONTH: (date, months) => addMonths(date, months, 31),
  WEEKDAY: weekday,
  ISOWEEKNUM: isoWeek,
  WEEKNUM: weekNumber,
  YEARFRAC: yearFraction,
};

function unknownDate(text: Scalar): number {
  // This throws for everything but a number, which is no text that stands for a date.
  toNumber(toText(text));
  throw errors.value;
}

/** Returns whether each day of the week is free, from Monday on. */
function parseWeekend(weekend: Scalar): boolean[] {
  if (typeof weekend === 'string') {
    if (!/^[01]{7}$/.test(weekend) || weekend === '1111111') throw errors.value;
    return Array.from(weekend, (day) => day === '1');
  }
  const number = toNumber(weekend ?? 1);
  const isOneDay = number >= firstOneDayWeekend;
  const first = isOneDay ? (number - firstOneDayWeekend + 6) % 7 : (number + 4) % 7;
  if (!Number.isInteger(number) || number < 1 || (number > 7 && !isOneDay) || number > 17)
    throw errors.num;
  return Array.from(
    { length: 7 },
    (_, day) => day === first || (!isOneDay && day === (first + 1) % 7),
  );
}

function createWorkdayTest(weekend: Scalar, holidays: Value): (serial: number) => boolean {
  const isFree = parseWeekend(weekend);
  const days = toGrid(holidays)
    .flat()
    .filter((day) => day !== null);
  const free = new Set(days.map((day) => toDay(day)));
  return (serial) => !isFree[dayOfWeek(serial, 0)] && !free.has(serial);
}

function countWorkdays(
  start: Value,
  end: Value,
  weekend: Value = 1,
  holidays: Value = null,
): number {
  const [first, last] = [toDay(single(start)), toDay(single(end))];
  const isWorkday = createWorkdayTest(single(weekend), holidays);
  let count = 0;
  for (let day = Math.min(first, last); day <= Math.max(first, last); day++) {
    if (isWorkday(day)) count++;
  }
  return first <= last ? count : -count;
}

function addWorkdays(
  start: Value,
  days: Value,
  weekend: Value = 1,
  holidays: Value = null,
): number {
  const isWorkday = createWorkdayTest(single(weekend), holidays);
  let day = toDay(single(start));
  const count = Math.trunc(toNumber(single(days)));
  for (let left = Math.abs(count); left > 0;) {
    day += Math.sign(count);
    if (day < 1 || day > maxSerial) throw errors.num;
    if (isWorkday(day)) left--;
  }
  return day;
}

function single(value: Value): Scalar {
  const [first = null, ...more] = toGrid(value).flat();
  if (more.length > 0) throw new Uncalculable('it has a range where one value is expected');
  return first;
}

export const workdayFunctions: Record<string, (...args: Value[]) => Value> = {
  NETWORKDAYS: (start, end, holidays) => countWorkdays(start!, end!, 1, holidays),
  'NETWORKDAYS.INTL': (start, end, weekend, holidays) =>
    countWorkdays(start!, end!, weekend, holidays),
  WORKDAY: (start, days, holidays) => addWorkdays(start!, days!, 1, holidays),
  'WORKDAY.INTL': (start, days, weekend, holidays) => addWorkdays(start!, days!, weekend, holidays),
};
