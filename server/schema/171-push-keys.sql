-- A key pair for each server secret: subscriptions made under one secret work again as soon as it is back.
alter table talvo_mindra.push_keys drop column only_row, add primary key (public_key);
