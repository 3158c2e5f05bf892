-- Without an address and both keys, every reminder would fail to reach the device.
create function talvo_mindra.refuse_push_subscription() returns trigger
language plpgsql as $$
begin
  raise exception 'A push subscription needs an endpoint and the keys that the browser gave it.';
end
$$;

create trigger check_push_subscription before insert or update of push_subscription on talvo_mindra.notification_devices
  for each row when (nullif(new.push_subscription, 'null') is not null and (
    new.push_subscription ->> 'endpoint' ~ '^https?://'
    and length(new.push_subscription #>> '{keys,p256dh}') >= 87
    and length(new.push_subscription #>> '{keys,auth}') >= 22) is not true)
  execute function talvo_mindra.refuse_push_subscription();
