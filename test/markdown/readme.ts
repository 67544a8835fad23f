/** A README as a Windows machine leaves it; the pictures stand in the folder beside it. */
export const README = `---
title: "澄页示例项目"
tags:
  - 阅读
  - 'Markdown'
homepage: https://example.com/start
---
# 澄页示例项目

![构建状态](https://badges.example.com/build.svg) ![版本](https://badges.example.com/version.svg)

一个用来说明**排版**的示例：中文与 English 混排，数字 2026、代码 \`npm start\`，以及一个链接，见[在线文档](https://docs.example.com/guide)。配置写在 config.md 里，问题请发到 help@example.com。

![架构图](<图片/总体 架构.svg>)

## 安装

1. 下载[安装包](https://download.example.com/)，或者从源码构建；
2. 把下面的命令复制到终端：

\`\`\`sh
git clone https://git.example.com/reader.git && cd reader
npm install && npm start -- "D:\\\\文档\\\\长篇 小说.txt"   # 第一次启动会自动安装依赖
\`\`\`

3. 打开任意文件。更多说明见[更新记录](CHANGELOG.md)和[常见问题](#常见问题)。

## 进度

- [x] 打开 10 GB 的日志
- [ ] 表格的冻结列
  - [x] 冻结表头
  - [ ] 冻结首列
- 普通的列表项，文字长一些，长到需要折行的时候，第二行应当与第一行的文字对齐，而不是与前面的圆点对齐，这样读起来才整齐。

## 性能

| 操作 | 耗时 | 说明 |
| :--- | ---: | :---: |
| 首屏 | 38 ms | 任意大小 |
| 跳转 | 9 ms | 索引已建立 |
| 全文检索 | 1,240 ms | 1 GB，UTF-8 |

> 读屏幕上的字，应当像读纸上的字一样安静。
>
> —— 设计笔记

### 常见问题

**文件会被修改吗？** 不会。<b>原始 HTML</b> 会按文字显示。

---

许可证见 LICENSE 文件。
`;

/**
 * Tests make variants by replacing text in the root tag: `<svg` to add an attribute, `width="640"`
 * or the width with the height to change the size. Each replaces the first match only, so the root
 * tag must come first and keep this exact wording; the background rectangle repeats the same size.
 * A search that finds nothing leaves the picture unchanged without an error. `tryDrawing` in
 * page.ts reports 640 by 200 for whatever it accepts, which agrees with the size given here.
 */
export const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="200" viewBox="0 0 640 200" font-family="sans-serif" font-size="22" text-anchor="middle">
<rect width="640" height="200" rx="10" fill="#e7d8b8"/><g fill="#fbf5e6" stroke="#8a6d3b"><rect x="40" y="60" width="150" height="80" rx="6"/><rect x="245" y="60" width="150" height="80" rx="6"/><rect x="450" y="60" width="150" height="80" rx="6"/></g>
<g fill="#5a4522"><text x="115" y="108">文件</text><text x="320" y="108">索引</text><text x="525" y="108">页面</text></g></svg>`;
