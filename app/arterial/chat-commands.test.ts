import { expect, test } from 'vitest';
import { commandsIn } from './chat-commands.ts';

const NONE = '';

test.each([
  // The panel's and the manual's own examples.
  ['5个路口', 'count 5'],
  ['距离 400,500,300', 'spacings 400,500,300'],
  ['速度45', 'speed 45'],
  ['周期120', 'cycle 120'],
  ['绿灯30', 'greens 30'],
  ['绿灯30,35,30', 'greens 30,35,30'],
  ['双向', 'twoWay'],
  ['上行', 'outbound'],
  ['下行', 'inbound'],
  ['不搭接', 'sync'],
  ['自动搭接', 'auto'],
  ['开启搭接', 'singleSide'],
  ['上行权重0.7', 'upWeight 0.7'],
  ['权重 6，4', 'weights 6,4'],
  ['加载示例', 'example'],
  ['重置', 'reset'],
  [' 清空 ', 'reset'],

  // The same in other words, as an input method writes them.
  ['请把公共周期改为１１０秒，谢谢！', 'cycle 110'],
  ['设置周期为：90 s。', 'cycle 90'],
  ['将所有路口的绿灯时间统一设为30秒', 'greens 30'],
  ['绿灯 30秒、0秒、35秒', 'greens 30,0,35'],
  ['路口间距 400米，500米和300米', 'spacings 400,500,300'],
  ['距离 400 500 300m', 'spacings 400,500,300'],
  ['上行速度改为45', 'speed 45'],
  ['下行速度45', 'speed 45'],
  ['设计车速 50 km/h', 'speed 50'],
  ['干线改为 5 个路口', 'count 5'],
  ['仅上行（单向绿波）', 'outbound'],
  ['协调方向切换到下行', 'inbound'],
  ['干线双向绿波协调', 'twoWay'],
  ['全部同步放行', 'sync'],
  ['所有路口单边单放', 'singleSide'],
  ['权重 60：40', 'weights 60,40'],
  ['权重 60%：40%', 'weights 0.6,0.4'],
  ['上行权重 70%', 'upWeight 0.7'],
  ['信号周期时长定为 120 秒', 'cycle 120'],
  ['把速度提高到50', 'speed 50'],
  ['我想要采用双向绿波带', 'twoWay'],

  // One junction, a part of the day, a negation, a relative amount.
  ['把第7个路口的绿灯改为40', NONE],
  ['第2个路口绿灯45', NONE],
  ['云台红旗路口的绿灯改为35', NONE],
  ['5个路口的绿灯改为35', NONE],
  ['删除第3个路口', NONE],
  ['不要删除第3个路口', NONE],
  ['再加2个路口', NONE],
  ['早高峰周期120，平峰周期90', NONE],
  ['绿灯 7:30', NONE],
  ['绿灯 30/120', NONE],
  ['关闭搭接', NONE],
  ['不要单边单放', NONE],
  ['不开启搭接', NONE],
  ['上行速度提高10', NONE],
  ['下行绿灯加5秒', NONE],
  ['绿灯+5', NONE],

  // What no command does, though a part of it is one.
  ['5个路口有拥堵', NONE],
  ['25个路口', NONE],
  ['所有路口速度45', NONE],
  ['间距都改为400', NONE],
  ['修改3个路口', NONE],
  ['设置上行方向', NONE],
  ['调整搭接', NONE],
  ['上行绿灯30', NONE],
  ['下行权重0.3', NONE],
  ['搭接改为自动检测', NONE],
  ['绿灯30~40', NONE],
  ['速度45.5', NONE],
  ['上行权重0。7', NONE],
  ['距离 1.2km', NONE],
  ['双向？', NONE],
  ['周期多少合适', NONE],
  ['怎么清空聊天记录', NONE],
  ['请重置', NONE],
  ['清空。', NONE],
  // Each word that could be read in two ways would double the time: this one would never end.
  ['切换为'.repeat(50), NONE],

  ['速度45，周期110', 'speed 45 + cycle 110'],
  ['5个路口、速度45、周期120、绿灯30...', 'count 5 + speed 45 + cycle 120 + greens 30'],
  ['绿灯30 5个路口', 'greens 30 + count 5'],
  ['双向 速度45', 'twoWay + speed 45'],
  ['重置，然后3个路口', 'reset + count 3'],
])('%s: %s', (text, expected) => {
  const found = commandsIn(text).map(({ name, numbers }) => `${name} ${numbers}`.trim());
  expect(found.join(' + ')).toBe(expected);
});
