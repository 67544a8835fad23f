/*
 * Hands whole tables as lines to `schemaOfLines` and compares what it finds with what a person
 * would say. The long list gives no hints, so delimiter and depth of the header both have to be
 * detected. The header cases behind it fix these two and leave open only which line holds the
 * names. Bills, settings made by a person and very short inputs follow, together with the reasons
 * reported for each decision.
 */
import { describe, expect, it } from 'vitest';
import { detectDelimiter } from './delimiter.ts';
import { columnValues, schemaOfLines, syntheticColumnNames } from './schema.ts';

/** Lines as people have them, with the delimiter and the depth that a person would name. */
const rowsOf = (count: number, row: (n: number) => string) => Array.from({ length: count }, (_, n) => row(n));
/**
 * Turns a record whose quoted cells hold line breaks into the separate lines that a file would
 * have. Used with `flatMap`, it makes one record several entries of the list, as the schema gets
 * them.
 */
const linesOf = (record: string) => record.split('\n');
/**
 * Picked with `n % 5`, so the names repeat every five rows, as texts in real columns do. A sixth
 * name would stay unused until the divisor changes too.
 */
const people = ['Anna', 'Bert', 'Clara', '王小明', 'Dora'];

/**
 * The depth counts lines, not records: the 13 of "answers below questions of several lines" are 8
 * + 1 + 4 lines of three records. Titles and blank lines above the names count as well, and 0
 * means that the data begins at once. Some cases are near opposites, so a rule loosened for one
 * can break the other: `2023,2024` above `1.5,2` is a header, `0.5,1.25` above the same line is
 * not. `source,2005` is one above ordinary numbers, while `Bonn,b,1949` among other years is data.
 */
const TABLES: readonly (readonly [name: string, delim: string, depth: number, lines: readonly string[]])[] = [
  ['numbers', ',', 1, ['id,price,qty', ...rowsOf(30, (n) => `${n},${10 + n / 2},${n % 7}`)]],
  [
    'texts and a phone',
    ',',
    1,
    [
      'name,email,city,phone',
      ...rowsOf(30, (n) => `${people[n % 5]},${n}@x.org,Berlin,138-0013-${8000 + n}`),
    ],
  ],
  ['texts alone', ',', 1, ['name,city', ...rowsOf(20, (n) => `${people[n % 5]},Wien`)]],
  [
    'Chinese names',
    ',',
    1,
    ['姓名,部门,入职日期', ...rowsOf(30, (n) => `员工${n},研发,2021-03-${10 + (n % 20)}`)],
  ],
  ['years as names', ',', 1, ['country,2019,2020,2021', ...rowsOf(20, (n) => `C${n},${n}7.5,${n}8,${n}9`)]],
  ['decimal commas', ';', 1, ['a;b', ...rowsOf(20, (n) => `1,${n};2,${n + 1}`)]],
  ['names with commas', '\t', 1, ['name\ttown', ...rowsOf(20, (n) => `Smith, John, ${n}\tYork, UK`)]],
  ['quoted cells', ',', 1, ['name,amount', ...rowsOf(20, (n) => `"Smith, John",${n}`)]],
  ['no header', ',', 0, rowsOf(30, (n) => `${n},${n * 2},${n % 3}`)],
  ['a log without a header', '|', 0, rowsOf(30, (n) => `2024-01-02|${n}|INFO|started`)],
  [
    'types and comments',
    ',',
    3,
    [
      'id,name,rate,tags',
      'int,string,float,string[]',
      '编号,名称,比率,标签',
      ...rowsOf(30, (n) => `${1000 + n},item ${n},0.${n + 1},a;b`),
    ],
  ],
  ['one column', ',', 1, ['word', ...rowsOf(20, (n) => `w${n}`)]],
  ['mostly empty', ',', 1, ['id,note,flag', ...rowsOf(30, (n) => `${n},,${n % 4 ? '' : 'x'}`)]],

  // Exports of spreadsheets and shops
  [
    'orders',
    ',',
    1,
    ['订单号,下单时间,金额,状态', ...rowsOf(20, (n) => `20240${n},2024-05-01 08:${n},${n}.50,已发货`)],
  ],
  ['money with thousands', ',', 1, ['item,price', ...rowsOf(20, (n) => `thing ${n},"1,${100 + n}.00"`)]],
  [
    'semicolons and decimal commas',
    ';',
    1,
    ['Artikel;Preis;Menge', ...rowsOf(20, (n) => `Stuhl ${n};${n},99;${n}`)],
  ],
  ['everything quoted', ',', 1, ['"id","name"', ...rowsOf(20, (n) => `"${n}","item ${n}"`)]],
  ['quoted semicolons', ';', 1, ['"id";"text"', ...rowsOf(20, (n) => `"${n}";"a, b, c"`)]],
  ['inches', ',', 1, ['part,size', ...rowsOf(20, (n) => `rack,"${n}"" wide"`)]],
  ['a title with spaces', ',', 1, ['First Name,Last Name,Age', ...rowsOf(20, (n) => `Ann,Lee,${20 + n}`)]],
  ['percentages', ',', 1, ['region,share', ...rowsOf(20, (n) => `north,${n}%`)]],
  ['truth', ',', 1, ['feature,on', ...rowsOf(20, (n) => `f${n},${n % 2 ? 'true' : 'false'}`)]],
  ['a column without a name', ',', 1, [',a,b', ...rowsOf(20, (n) => `${n},${n * 2},${n * 3}`)]],
  ['trailing commas', ',', 1, ['a,b,,,', ...rowsOf(20, (n) => `${n},${n},,,`)]],
  ['unequal rows', ',', 1, ['id,tags', ...rowsOf(20, (n) => `${n}${',t'.repeat(1 + (n % 3))}`)]],
  ['blank lines between', ',', 1, ['id,v', ...rowsOf(20, (n) => (n % 5 === 3 ? '' : `${n},${n}`))]],
  ['one line of data', ',', 1, ['id,name', '1,a']],
  ['a header alone', ',', 1, ['id,name']],
  [
    'years and a total',
    ',',
    1,
    ['city,2020,2021,2022,total', ...rowsOf(20, (n) => `c${n},${n},${n},${n},${3 * n}`)],
  ],
  [
    '250 columns',
    ',',
    1,
    [rowsOf(250, (n) => `c${n}`).join(), ...rowsOf(10, (n) => rowsOf(250, (c) => `${n * c}`).join())],
  ],

  // Tab-separated and others
  ['tabs', '\t', 1, ['id\tname', ...rowsOf(20, (n) => `${n}\tx`)]],
  ['tabs with empty cells', '\t', 1, ['gene\tchr\tpos', ...rowsOf(20, (n) => `G${n}\t\t${n}`)]],
  ['lists between tabs', '\t', 1, ['id\ttags', ...rowsOf(20, (n) => `${n}\t,${n},7,`)]],
  [
    'tabs behind each text',
    ',',
    1,
    ['日期\t,金额\t', ...rowsOf(20, (n) => `2024-05-${10 + n}\t,"${n}.5 \t"`)],
  ],
  ['pipes', '|', 1, ['id|name|city', ...rowsOf(20, (n) => `${n}|a|b`)]],
  ['pipes inside a comma table', ',', 1, ['id,range,cost', ...rowsOf(20, (n) => `${n},1|${n},2|3|4`)]],
  ['commas inside a pipe table', '|', 1, ['id|names', ...rowsOf(20, (n) => `${n}|a,b,c,d`)]],
  ['sensor readings', ',', 0, rowsOf(20, (n) => `2024-01-01T00:00:${10 + n}Z,${n}.5,-${n}.25`)],
  ['coordinates', ',', 0, rowsOf(20, (n) => `${n}.1,${n}.2,${n}.3`)],
  ['a log with a header', ',', 1, ['time,level,code', ...rowsOf(20, (n) => `12:00:${10 + n},WARN,${n}`)]],
  ['numbers of one column', ',', 0, rowsOf(20, (n) => `${n}`)],
  ['phones', ',', 1, ['姓名,电话', ...rowsOf(20, (n) => `员工,1380013${8000 + n}`)]],
  ['addresses of pages', ',', 1, ['title,url', ...rowsOf(20, (n) => `t,https://a.org/?p=${n}`)]],

  // Data of games
  ['names and types', ',', 2, ['id,hp,name', 'int,int,string', ...rowsOf(20, (n) => `${n},${n * 10},orc`)]],
  [
    'comment first',
    ',',
    3,
    ['编号,血量,名称', 'id,hp,name', 'int,int,string', ...rowsOf(20, (n) => `${n},${n},orc`)],
  ],
  ['comment last', ',', 2, ['id,reward', '编号,奖励', ...rowsOf(20, (n) => `${n},${2000 + n}|1;3|2`)]],
  [
    'types of lists',
    ',',
    2,
    ['id,path,rate', 'int,int[],float', ...rowsOf(20, (n) => `${n},1|2,0.${n + 1}`)],
  ],
  [
    'four header lines',
    ',',
    4,
    ['id,atk', 'int,int', '编号,攻击', 'key,server', ...rowsOf(20, (n) => `${n},${n}`)],
  ],
  ['ids of 32 digits', ',', 1, ['guid,level', ...rowsOf(20, (n) => `${'ab01'.repeat(8)},${n}`)]],
  ['translations', ',', 1, ['id,i18n', ...rowsOf(20, (n) => `${1000 + n},第${n}条文本`)]],
  ['keys that are words', ',', 1, ['key,zh,en', ...rowsOf(20, (n) => `ui_${n},确定,OK`)]],

  // First rows that look unlike the others
  [
    'values that are missing',
    ',',
    1,
    [
      'fc,dyn,year',
      'NA,NA,NA',
      'NA,NA,1959',
      'NaN,-,1960',
      ...rowsOf(30, (n) => `${n}.5,${n}.25,${1961 + n}`),
    ],
  ],
  [
    'a series that begins with nothing',
    ',',
    1,
    ['date,a,b', '2024-01-01,NA,NA', '2024-01-02,,', ...rowsOf(30, (n) => `2024-02-${10 + n},${n},${n}.5`)],
  ],
  ['missing from the first row on', ',', 1, ['name,x,y', 'Angola,NA,NA', ...rowsOf(30, (n) => `C,${n},1`)]],
  [
    'an export that begins with an unknown one',
    ',',
    0,
    ['-1,Unknown,\\N,-,N/A,\\N,\\N,Y', ...rowsOf(30, (n) => `${n},Line ${n},\\N,L${n % 9},LIN,LINE,Peru,N`)],
  ],
  [
    'places that have nothing',
    ',',
    1,
    ['place,cases,deaths', 'Abkhazia,,', 'Adygea,-,', ...rowsOf(30, (n) => `P${n},${n * 9},${n}`)],
  ],
  [
    'footnotes of the names',
    ',',
    2,
    ['region,2019,2020,total', ',,a,a', ...rowsOf(30, (n) => `R${n},${n}.5,${n},${2 * n}`)],
  ],
  [
    'a name with a line break',
    ',',
    2,
    ['ship,"tonnage', '(GRT)",fate', ...rowsOf(30, (n) => `S${n},${n * 100},sunk`)],
  ],
  [
    'half a name that looks like data',
    ',',
    2,
    ['单位名称,"面', '积"', ...rowsOf(30, (n) => `${people[n % 5]},${n}.25`)],
  ],
  [
    'years that others stand among',
    ',',
    0,
    ['Bonn,b,1949', 'Wien,a,1137', ...rowsOf(30, (n) => `C${n},a,${n % 5 ? 1950 + n : 850}`)],
  ],
  ['one year', ',', 1, ['source,2005', ...rowsOf(30, (n) => `S${n},${n * 31}`)]],
  [
    'a series that begins with what may be a year',
    ',',
    0,
    rowsOf(30, (n) => `2024-02-${10 + n},${1990 + 9 * n}`),
  ],
  ['names with digits', ';', 1, ['PM10;NO2', ...rowsOf(30, (n) => `${n},5;${n},25`)]],
  [
    'years below lines of settings',
    ',',
    5,
    [
      '"Source","Development Indicators",',
      '',
      '"Updated","2024-06-28",',
      '',
      '"Country","Code","Indicator","1960","1961","1962","Total",',
      '"Aruba","ABW","Population","54922","55578","56320","166820",',
      ...rowsOf(30, (n) => `"C${n}","C","Population","${n}5","${n}6","","${n}9",`),
    ],
  ],
  [
    'values like years below a title and names',
    ',',
    3,
    [
      'Ships of 1912,,',
      '',
      'name,tons,hands',
      'Aurora,2005,1990',
      ...rowsOf(30, (n) => `S${n},${n * 99},${n}`),
    ],
  ],
  ['a line of units', ',', 2, ['time,speed,ratio', 's,m/s,-', ...rowsOf(30, (n) => `${n},${n},1`)]],
  ['years and no name', ',', 1, [',2019,2020', ...rowsOf(30, (n) => `C${n},${n}.5,7`)]],
  ['percentages as names', ',', 1, ['x,5 %,95 %', ...rowsOf(30, (n) => `${n}.5,${n}.5,7.25`)]],
  [
    'an absence',
    ',',
    1,
    ['学号,语文,数学', '01,缺考,88', ...rowsOf(30, (n) => `${10 + n},${60 + n},${70 + n}`)],
  ],
  ['exponents', ',', 1, ['a,b', '0,0', ...rowsOf(30, (n) => `${n}.5e-0${n % 9},1E5`)]],
  ['dashes for a minus', ',', 1, ['t,x', '1,\u22120.5', ...rowsOf(30, (n) => `${n}.5,\u2212${n}.25`)]],
  ['a few numbers', ',', 0, ['0.5,1.25', '1.5,2']],
  ['a few years', ',', 1, ['2023,2024', '1.5,2']],
  ['probabilities', ',', 1, ['drop,chance', ...rowsOf(20, (n) => `${n},.${n + 1}`)]],
  [
    'prices like years below years',
    ',',
    1,
    ['phone,2019,2020', ...rowsOf(30, (n) => `P${n},1999,${n % 3 ? 1899 : 2050}`)],
  ],
  [
    'lives of which one has no end',
    ',',
    0,
    ['Smith,1900,1950', ...rowsOf(30, (n) => `P${n},${1900 + n},${n % 4 ? 1960 + n : 0}`)],
  ],

  // Texts of several lines
  [
    'products and what they are made of',
    ',',
    1,
    [
      'id,description,price,qty',
      ...rowsOf(30, (n) => `${n},"Beech;\n\n4,5 kg;\noiled",${n}.50,${n % 7}`).flatMap(linesOf),
    ],
  ],
  [
    'long texts between tabs',
    '\t',
    1,
    ['id\ttext\tn', ...rowsOf(30, (n) => `${n}\t"a, b\nc\nd\ne"\t${n}`).flatMap(linesOf)],
  ],
  [
    'answers below questions of several lines',
    ',',
    13,
    [
      ...linesOf('Date,"How often?\n\n1: never\n2: once\n3: daily","Why?\nIn a few\nwords\nonly"'),
      'D1,Q1,Q2',
      ...linesOf('date,"number\n1 to 3","text\nor\nnothing"'),
      ...rowsOf(30, (n) => `2024-05-${10 + n},${1 + (n % 3)},so`),
    ],
  ],
  [
    'a quote that somebody forgot',
    ',',
    1,
    ['id,"name,size', ...rowsOf(2000, (n) => `${n},bolt,${n}`), '7,bolt,12"'],
  ],

  // Statements and bills
  [
    'years below the unit of all numbers',
    ',',
    3,
    [
      '利润表,,',
      '编制单位：某公司,,单位：元',
      '项目,2023,2022',
      ...rowsOf(20, (n) => `第${n}项,${n}7.5,${n}`),
    ],
  ],
  [
    'words alone below who has written them',
    ',',
    3,
    [
      '名单,,,',
      '填报单位：某局,,5月,',
      '姓名,科室,职务,备注',
      ...rowsOf(20, (n) => `${people[n % 5]},研发,工程师,`),
    ],
  ],
  [
    'values like years below years beside their unit',
    ',',
    2,
    ['财政收入,,', '单位：亿元,2019年,2020年', '关税,2005,1990', ...rowsOf(20, (n) => `T${n},${n}7,${n}`)],
  ],
  [
    'values below years beside their unit, in a file of a spreadsheet',
    ',',
    1,
    ['单位：亿元,2019年,2020年,', ...rowsOf(20, (n) => `第${n}产业,${n}7,${n % 2 ? n : `${n}.5`},`)],
  ],
  [
    'names like values below the unit',
    ',',
    2,
    ['单位：元,,,', '地区,10%,25%,', ...rowsOf(20, (n) => `P${n},${n}.5,${n},`)],
  ],
  [
    'years below as many cells with their maker and unit',
    ',',
    2,
    ['编制单位：某公司,5月,单位：元,', '项目,2023,2022,', ...rowsOf(20, (n) => `第${n}项,${n}7.5,${n},`)],
  ],
  [
    'payments below lines about the account',
    ',',
    5,
    [
      '明细查询',
      '2024年5月',
      '卡号: 1234,"别名: "',
      '',
      '日期,摘要,对方,金额,余额',
      ...rowsOf(30, (n) => `2024-05-${10 + n}\t,"午饭\t","小店\t","${n}.50\t","${9000 - n}.15\t"`),
    ],
  ],
  ['a log below a title', ',', 1, ['--- opened ---', ...rowsOf(20, (n) => `10:00:${10 + n},INFO,${n}`)]],
];

describe('a table is read as a person would', () => {
  // Each entry is spread over the four parameters and `%s` prints the first, so the name is what
  // tells a failed case from the others. Keep the names distinct.
  it.each(TABLES)('%s', (_name, delim, depth, lines) => {
    // The empty string at the end is what remains when a file that ends with a line break is split
    // into lines. It must neither count as a row nor change the depth.
    const schema = schemaOfLines([...lines, '']);
    expect([schema.delim, schema.headerDepth]).toEqual([delim, depth]);
    // Rows are counted by line, not by record, and blank lines are left out. "blank lines between"
    // has 20 lines of data, four of them empty, so 16 rows are due. Each of the 30 products takes
    // four lines, one of them blank, which makes 90 rows. The forgotten quote must swallow
    // nothing: all 2001 lines below its header remain rows.
    expect(schema.dataRows).toHaveLength(lines.slice(depth).filter((line) => line !== '').length);
  });
});

it('tells names and types of the header apart', () => {
  // Looks the table up by its name, so renaming that entry makes `find` return undefined and this
  // test throw. The index 3 is the place of the lines in the entry.
  const { names, declaredTypes, typeRowIndex, headerReason } = schemaOfLines(
    TABLES.find(([name]) => name === 'types and comments')![3],
  );
  expect([names, declaredTypes, typeRowIndex, headerReason]).toEqual([
    ['id', 'name', 'rate', 'tags'],
    ['int', 'string', 'float', 'string[]'],
    1,
    '第 4 行起形状与数据区基准一致',
  ]);
});

// Each case holds its title, the names expected and the header lines. A fuller line does not
// simply win: `place,cases,,,` stays the names although four years stand below it, since those
// only divide a group. A unit does not settle it either: `单位：亿元,2019年,,2020年` is itself the line
// of names, but a unit beside a date leaves them to the next line. Where a quoted name is broken
// over two lines, Chinese parts are joined without a space and `tons` and `(GRT)` with one.
it.each<readonly [string, string, readonly string[]]>([
  [
    'below lines of settings',
    'Country,Code,1960,1961',
    ['"Source","World",', '', '"Updated","2024",', '', 'Country,Code,1960,1961'],
  ],
  ['below a title', 'name,tons,hands', ['Ships of 1912,,', 'name,tons,hands', ',t,']],
  ['below a comment, and above their types', 'id,name', ['# items', 'id,name', 'int,string']],
  ['below a title, where groups name them', 'place,2019,,2020', ['Cases', 'place,2019,,2020', ',m,f,m']],
  ['above types, though most have no name', 'id,,,', ['id,,,', 'int,int,int,int']],
  ['in groups', 'place,cases,,,', ['place,cases,,,', ',2019,2020,2021,2022']],
  ['in groups alone', ',cases,,', [',cases,,', 'place,2019,2020,2021']],
  [
    'of several lines',
    'No.,单位名称,tons (GRT),地址',
    ['Ships,,,', 'No.,"单位', '名称","tons', '(GRT)",地址', ',,t,'],
  ],
  [
    'below a title and the unit of all numbers',
    'place,tons,hands',
    ['Ships,,', ',,单位：万人', 'place,tons,hands'],
  ],
  [
    'below the unit beside a date',
    'place,tons,hands,year',
    ['Ships,,,', 'May 1912,,（单位：万元）,', 'place,tons,hands,year'],
  ],
  [
    'below the maker of a statement',
    '项目,行次,本期金额,上期金额',
    ['利润表,,,', '编制单位：某公司,,2023年12月,单位：元', '项目,行次,本期金额,上期金额'],
  ],
  [
    'beside their unit, where groups stand above parts',
    '单位：亿元,2019年,,2020年',
    ['财政收入,,,', '单位：亿元,2019年,,2020年', ',中央,地方,中央'],
  ],
  ['behind a line break', 'ship",tons,hands', ['"Name of the', 'ship",tons,hands']],
])('finds the names of the columns: %s', (_case, names, header) => {
  // The body is the same for all cases, one text and three numbers, so only the header can make
  // the difference. It keeps its four columns even where a header has three or five.
  const body = rowsOf(30, (n) => `P${n},${n},${n * 9},${n}`);
  // The depth is the number of header lines, blank ones and continued ones included, so the five
  // lines of "of several lines" are given as 5 though they form three records.
  const schema = schemaOfLines([...header, ...body], { headerRows: header.length, delim: ',' });
  // Joined with commas, columns without a name show as gaps: `id,,,` stands for one name and three
  // empty ones. This works as long as no expected name contains a comma itself.
  expect(schema.names.join()).toBe(names);
});

/** As payment services write them: delimiters behind each line above the table, or none. */
const BILLS: readonly (readonly [name: string, above: readonly string[]])[] = [
  [
    'with delimiters above',
    [
      '账单明细,,,',
      '起始时间：[2024-01-01],,,',
      ...rowsOf(13, (n) => `${n}. 本明细仅供核对,,,`),
      '-----账单明细列表----,,,',
    ],
  ],
  [
    'with plain lines above',
    [
      '-'.repeat(40),
      '账户：[a@x.org]',
      '',
      ...rowsOf(20, (n) => `${n}.仅供核对；`),
      '-----某公司  电子回单-----',
    ],
  ],
];

// The last line of `above` is the title, so `above.length` is both its number counted from 1 and
// the index of the names below it: 16 in the first bill, 24 in the second. The second also begins
// with a line of dashes alone, which must not be taken for the title.
describe.each(BILLS)('a bill %s', (_name, above) => {
  // The comma at the end makes a fifth column without a name. The payments end in a cell that
  // holds only a tab, so they have five cells as well.
  const names = '交易时间,商品,金额(元),交易单号,';
  const bill = (count: number) => [
    ...above,
    names,
    ...rowsOf(count, (n) => `2024-05-${10 + n},"午饭\t",¥${n}.50,4200${n}\t,\t`),
    '',
  ];
  // With no payment or just one, there is no body whose shape could show where the header ends.
  // The title has to be enough, and fifty payments must not lead to another answer.
  it.each([0, 1, 50])('has its names below the title, over %i payments', (count) => {
    const { length } = above;
    const { dataRows, header, ...schema } = schemaOfLines(bill(count));
    // For the first bill this means a depth of 17 and names at index 16: the depth takes in
    // everything above the data, the index points at its last line.
    expect(schema).toMatchObject({ delim: ',', headerDepth: length + 1, nameRowIndex: length });
    // `header` holds one row, the names, although the depth is 17 or 25. The lines about the
    // account are skipped and do not become rows of the header.
    expect([schema.names.join(), header.length, dataRows.length]).toEqual([names, 1, count]);
    expect(schema.headerReason).toBe(`第 ${length} 行是标题，列名在它下面`);
  });
  // A depth that a person gives outranks the title.
  it('is what a person says', () => {
    const { length } = above;
    expect(schemaOfLines(bill(9), { headerRows: length + 1 }).names.join()).toBe(names);
    // Only the first line is header now, so the lines about the account, the title and the names
    // all become data. That leaves 25 rows in the first bill and 32 in the second, without the
    // blank lines. Had the title still decided, there would be just the 9 payments.
    expect(schemaOfLines(bill(9), { headerRows: 1 }).dataRows.length).toBeGreaterThan(20);
  });
});

it('takes the word of a person for it', () => {
  // Null for `typeRow` says that no line holds types. `int;int` then remains an ordinary header
  // line, and each column gets an empty type.
  const set = schemaOfLines(['a;1', 'int;int', '2;3', ''], { headerRows: 2, delim: ';', typeRow: null });
  // What a person has set is not weighed against the data: the confidence is 1 and the reason says
  // only that it was specified.
  expect(set).toMatchObject({
    headerDepth: 2,
    headerConfidence: 1,
    headerReason: '档案指定',
  });
  // Columns count from 0, and the values come from below both header lines, so column 1 gives `3`
  // and neither `1` nor `int`.
  expect([set.declaredTypes, columnValues(set, 1)]).toEqual([['', ''], ['3']]);
  // One row, where its second name takes two lines.
  const cut = schemaOfLines(['id,"tons', '(GRT)",town', '1,2,Wien'], { headerRows: 1, delim: ',' });
  // A header of one row still takes both lines, because the first ends within quotes. The line
  // break in the name becomes a space, and only the third line is data.
  expect([cut.names, cut.dataRows]).toEqual([['id', 'tons (GRT)', 'town'], [['1', '2', 'Wien']]]);
});

it('says why it can tell little of little', () => {
  // Three lines are too few to compare, so the header falls back to a single line. A confidence of
  // 0 marks this as a default and not a finding.
  expect(schemaOfLines(['a', '1', '2'])).toMatchObject({
    headerDepth: 1,
    headerConfidence: 0,
    headerReason: '行数过少，退回默认单行表头',
  });
  // One empty line more leads to another reason, too few samples of data instead of too few lines.
  // Blank lines therefore count towards the first limit but give no sample.
  expect(schemaOfLines(['a', '1', '2', '']).headerReason).toBe('数据区样本不足，退回默认单行表头');
  // Lines without any text hold no delimiter to find, and the comma is the default.
  expect(detectDelimiter(['', ' '])).toBe(',');
  // The made-up names count from 1. A fraction is cut off, so 2.7 gives two names, and a negative
  // count or NaN gives an empty list instead of an error.
  expect([syntheticColumnNames(2.7), syntheticColumnNames(-1), syntheticColumnNames(Number.NaN)]).toEqual([
    ['#1', '#2'],
    [],
    [],
  ]);
});
