/**
 * A lint rule. A typed query only does its work when it is yielded, and the compiler doesn't miss the `yield*`: it takes
 * whatever has a `get` method for a plain value.
 */

/** `db.update(table).set(values)` as "db.update.set". */
const pathOf = (node) => {
  if (node.type === "CallExpression") return pathOf(node.callee)
  if (node.type === "MemberExpression") return `${pathOf(node.object)}.${node.property.name}`
  return node.name ?? ""
}

const typedQuery = /(^|\.)(db|tx)\.(delete|insert|select|selectDistinct|update|with)(\.|$)/

const unusedQuery = {
  create: (context) => ({
    ExpressionStatement: ({ expression }) => {
      if (expression.type === "CallExpression" && typedQuery.test(pathOf(expression)))
        context.report({ node: expression, message: "This query never runs. Put `yield*` before it, or return it." })
    },
  }),
}

export default { meta: { name: "database" }, rules: { "unused-query": unusedQuery } }
