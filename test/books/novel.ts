// Made-up books of any length: the same text each time, with the dialogue, dashes and figures that a novel has.
import type { Chapter, DocumentModel, ParagraphKind } from '../../src/core/book/document.ts';

const SENTENCES = [
  '雪落在渡口的第三天，船家终于把灯点上了。',
  '江面上没有风，只有薄薄的一层雾，把对岸的屋檐都藏了起来。',
  '“你还走不走？”老人问，手里的篙在船板上轻轻点了一下。',
  '她没有回答，只是把那封信又折了一遍，折得很小，小到可以握在掌心里。',
  '那一年他二十三岁，口袋里有七块钱，和一张去省城的车票。',
  '巷子尽头的铺子卖豆腐、卖酱油，也卖一种用荷叶包着的糖。',
  '“明天再说吧。”母亲把门闩上，屋里便只剩下炉火的声音。',
  '后来他才明白，有些话当时不说，就再也没有人听了……',
  '钟敲了十一下——比平时慢，像是在等谁。',
  '先生在黑板上写了四个字：“行己有耻”。',
  '春天来得迟，柳树到了四月还是灰的；河里的冰倒是先化了。',
  '他翻开《水经注》，第一页上有一行褪了色的字，是祖父的笔迹。',
  '“谁？”“是我。”“这么晚了，你怎么来的？”',
  '火车过了桥，灯一盏一盏地退到后面去，终于什么也看不见。',
  '1937年的冬天，城里的人走了一半，剩下的一半不再出门。',
  '她笑了笑（那笑里没有一点高兴的意思），转身把窗子推开。',
  '风从窗口进来，吹得桌上的纸哗哗地响。',
  '没有人知道那口井有多深，孩子们往里面丢石子，总要等很久才听见一声“咚”。',
];

const NUMERALS = '零一二三四五六七八九十';

/** Numbers from 0 up to a limit, the same ones for the same seed. */
export function dice(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

export function novel(characters: number, perChapter = 8000): DocumentModel {
  const roll = dice(20_261);
  const chapters: Chapter[] = [];
  for (let left = characters; left > 0; left -= perChapter) {
    const paragraphs: string[] = [];
    for (let length = 0; length < Math.min(left, perChapter); length += paragraphs.at(-1)!.length) {
      const sentences = Array.from({ length: 1 + roll(6) }, () => SENTENCES[roll(SENTENCES.length)]);
      paragraphs.push(sentences.join(''));
    }
    chapters.push({ title: `第${numeral(chapters.length + 1)}章　${titleOf(roll)}`, paragraphs });
  }
  return { title: '渡口', chapters };
}

const titleOf = (roll: (limit: number) => number) =>
  ['雪夜', '故人来信', '江上', '无人知晓的井', '北归'][roll(5)];

function numeral(number: number): string {
  if (number <= 10) return NUMERALS[number]!;
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  return `${tens > 1 ? numeral(tens) : ''}十${ones > 0 ? NUMERALS[ones] : ''}`;
}

/** Every kind of paragraph there is, with pictures of these names. */
export function manual(pictures: readonly string[]): DocumentModel {
  const { chapters } = novel(12_000, 6000);
  const rows: [ParagraphKind, string, string | null][] = [];
  const [first, ...rest] = chapters[0]!.paragraphs;
  rows.push(
    ['p', first!, null],
    ['h2', '一、渡船的做法', null],
    ['p', rest[0]!, null],
    ['p', rest[1]!, null],
  );
  for (const [index, picture] of pictures.entries()) {
    rows.push(['fig', '', picture], ['cap', `图 ${index + 1}　渡口的旧照片`, null]);
    for (const text of rest.slice(2 + index * 3, 5 + index * 3)) rows.push(['p', text, null]);
    if (index % 3 === 0) rows.push(['h3', '木料与桐油', null], ['p', rest[3]!, null]);
  }
  rows.push(['note', '〔1〕“篙”，撑船用的竹竿。渡口的老人至今仍用本地的叫法，写法不一。', null]);
  const plate: Chapter = { title: '封面', paragraphs: [''], kinds: ['fig'], assets: [pictures[0]!] };
  const body: Chapter = {
    title: '第一章　渡船',
    paragraphs: rows.map(([, text]) => text),
    kinds: rows.map(([kind]) => kind),
    assets: rows.map(([, , asset]) => asset),
  };
  return { title: '渡船志', chapters: [plate, body, chapters[1]!] };
}
