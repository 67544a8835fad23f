/**
 * Files written on a Mac name some characters by the radical that looks like them, or by both: ⽤ and ⽤用 for 用. The font has
 * one glyph for the two.
 */

/** Each radical with its character, where Unicode's own normalisation knows none or a rare one. */
const PAIRS =
  '⼾户⺂乛⺃乚⺅亻⺉刂⺋㔾⺎兀⺏尣⺐尢⺒巳⺓幺⺔彑⺕彐⺖忄⺘扌⺙攵⺛旡⺞歺⺠民⺡氵⺣灬⺤爫⺦丬⺨犭⺭礻⺯糹⺰纟⺱罓⺲罒⺳㓁⺹耂⺺肀⺾艹⻂衤⻃覀' +
  '⻄西⻅见⻆角⻈讠⻉贝⻋车⻍辶⻐钅⻑長⻒镸⻓长⻔门⻖阝⻘青⻙韦⻚页⻛风⻜飞⻝食⻟飠⻠饣⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻱龜⻲亀';

const CHARACTERS: ReadonlyMap<string, string> = new Map(
  Array.from(PAIRS.matchAll(/(.)(.)/g), ([, radical, character]) => [radical!, character!]),
);

const characterOf = (radical: string) => CHARACTERS.get(radical) ?? radical.normalize('NFKC');

export const withoutRadicals = (words: string): string =>
  words
    // In each country ⼾ looks like another one of the three.
    .replace(/[戶戸]/g, '户')
    .replace(/[\u2e80-\u2fdf]/g, (radical, at: number, all: string) => {
      const character = characterOf(radical);
      return all.startsWith(character, at + 1) ? '' : character;
    });
