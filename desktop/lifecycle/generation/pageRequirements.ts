/** The viewBox of each canvas format, as the checker and the export expect it. */
export const CANONICAL_VIEWBOX: ReadonlyMap<string, string> = new Map([
  ["ppt169", "0 0 1280 720"],
  ["ppt43", "0 0 960 720"],
])

const rootRule = (canvasFormat: string) => {
  const viewBox = CANONICAL_VIEWBOX.get(canvasFormat)
  return viewBox ? `根元素必须使用 viewBox="${viewBox}"` : `根元素必须严格匹配 ${canvasFormat} 画布`
}

/** What every page must keep, so that it becomes an editable slide. */
export const generatedPageSvgRequirements = (canvasFormat: string): string =>
  [
    `${rootRule(canvasFormat)}，并声明 data-pptx-page-role，其值等于所请求的 pageType。`,
    `每个可见的根级 <g> 都必须声明唯一的 id 和 data-pptx-bounds="x y width height"；边界使用根坐标，并覆盖整个组。`,
    "不得在 <g> 上使用 filter；滤镜只能用于受支持的 rect、circle、image、path 或 text 元素。",
    "<image> 只能引用项目内 ../images/ 或 ../icons/ 下的相对文件，或 data:image URI；禁止外部地址、绝对路径和其他相对位置。",
    `径向渐变的有效焦点必须位于 PowerPoint 兼容圆内（圆心 0.5,0.5，半径 0.5）；不需要偏心焦点时使用 cx="0.5" cy="0.5"。`,
    "宽度或高度为零的 <line> 不得使用 objectBoundingBox 渐变；请改用非退化的 path 或闭合的填充形状。",
    "所有文字的估算边界必须完全位于画布之内。",
    "透明颜色必须把 fill 或 stroke 与 opacity 分开声明。",
    "如果 vantelo_save_page 返回兼容性错误，请修正当前页并再次调用该工具；绝不能跳过该页。",
  ].join("")
