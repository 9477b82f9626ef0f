/** Names of junctions in drawings with little room for them. */

const first = (name: string, most: number): string => [...name].slice(0, most).join('');
const areShort = (names: readonly string[], most: number): boolean =>
  names.every((name) => [...name].length <= most);

const WORD_END = /[路街道桥区段与和、](?!口)/g;

/**
 * What all names begin or end with says nothing about one of them. Where there is room, words stay whole: of
 * 云岭大道春晓西路 and 云岭大道春晓东路 that is 春晓西路 and 春晓东路, else 西 and 东.
 */
function tellingNames(names: readonly string[], most: number): string[] {
  if (names.length < 2) return [...names];
  const chars = names.map((name) => [...name]);
  const shortest = Math.min(...chars.map(({ length }) => length)) - 1;
  const common = (limit: number, at: (list: string[], k: number) => string): number => {
    let k = 0;
    while (k < limit && chars.every((list) => at(list, k) === at(chars[0], k))) k++;
    return k;
  };
  const head = common(shortest, (list, k) => list[k]);
  const same = common(shortest - head, (list, k) => list[list.length - 1 - k]);
  // Without it, 航空路路口 would be 航空路路 beside an 交叉口.
  const tail = same === 1 && chars[0].at(-1) === '口' ? 0 : same;
  const start = chars[0].slice(0, head).join('').length;
  const words = [...names[0].matchAll(WORD_END)].filter(({ index }) => index < start);
  const whole = names.map((name) => name.slice(words.length ? words[words.length - 1].index + 1 : 0));
  if (areShort(whole, most)) return whole;
  const from = (index: number) => chars.map((list) => list.slice(index, list.length - tail).join(''));
  if (chars[0][head - 1] !== '路' || chars.some((list) => list[head] !== '口')) return from(head);
  // Of a junction and those beside it, as 创新路口 and 创新路口东, the first goes by its name and not by 口.
  const beside = from(head + 1);
  const called = areShort(from(head - 1), most) ? from(head - 1) : beside;
  return beside.map((rest, i) => (rest ? called : from(0))[i]);
}

/** Along a street, its crossings go by the other road: 西环路与创新大道交叉口 and 创新大道与航空路交叉口 are 西环路 and 航空路. */
function crossRoads(names: readonly string[]): readonly string[] {
  const roads = names.map((name) => /^(.+)与(.+)交叉口$/.exec(name)?.slice(1) ?? []);
  const count = (road: string) => roads.filter((pair) => pair.includes(road)).length;
  const [street] = roads.flat().sort((a, b) => count(b) - count(a));
  if (!street || count(street) < 2) return names;
  const others = names.map((name, i) =>
    roads[i].includes(street) ? (roads[i].find((road) => road !== street) ?? name) : name,
  );
  return new Set(others).size === new Set(names).size ? others : names;
}

/** Names of neighbours for so many characters each. Those that would be cut alike show what tells them apart. */
export function shortNames(names: readonly string[], most: number): string[] {
  if (areShort(names, most)) return [...names];
  const whole = tellingNames(names, most);
  const telling = areShort(whole, most) ? whole : tellingNames(crossRoads(names), most);
  return telling.map((name) => {
    const alike = [...new Set(telling.filter((other) => first(other, most) === first(name, most)))];
    return alike.length > 1 ? tellingNames(alike, most)[alike.indexOf(name)] : name;
  });
}

/** Names that may be cut after so many characters, unless that would leave two of them alike. */
export function distinctNames(names: readonly string[], most: number): string[] {
  const count = (list: readonly string[]) => new Set(list).size;
  return count(names.map((name) => first(name, most))) < count(names) ? shortNames(names, most) : [...names];
}
