"""Tables and charts with their data.

A page marks a group as a table or chart and gives the data; what it draws in the group is how the thing looks. The
drawing is read back: fonts, colours, places and scale of the native object come from it, and whatever the data doesn't
explain, such as a card behind the table or a remark beside a bar, stays as it is.
"""
